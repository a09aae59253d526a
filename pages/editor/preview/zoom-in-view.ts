import { sourceToTimelineMs } from '../../model/clip-map'
import { sourceMs } from '../../model/time'
import type { ZoomFocus, ZoomRegion } from '../../model/zoom'
import { zoomArrivalMs } from '../../render/scene/active-zoom'
import { cameraFocusAt } from '../../render/scene/camera'
import type { Editor } from '../editor'

/** When a zoom shows what it does: now, if the playhead stands within it, else once the camera has arrived there. */
function momentOf({ transport }: Editor, { id }: ZoomRegion) {
  const project = transport.preview?.project
  const zoom = project?.zoomRegions.find((each) => each.id === id)
  if (!project || !zoom) return null
  const { sourceMs: now, card } = transport.store.getState()
  const isNow = !card && zoom.startMs <= now && now <= zoom.endMs
  return { project, isNow, atMs: isNow ? now : sourceMs(zoomArrivalMs(project.zoomRegions, zoom, project)) }
}

/** Takes a resting playhead to a zoom that shows nowhere else. */
export function bringZoomIntoView(editor: Editor, zoom: ZoomRegion): void {
  const { transport, session } = editor
  const moment = momentOf(editor, zoom)
  if (moment && !moment.isNow && !transport.plays) transport.seek(sourceToTimelineMs(moment.atMs, session.state.document.clipRegions))
}

/** Where the camera looks in a zoom, of its own accord or not. */
export function shownFocus(editor: Editor, zoom: ZoomRegion): ZoomFocus {
  const moment = momentOf(editor, zoom)
  return moment ? cameraFocusAt(moment.project, moment.atMs) : zoom.focus
}
