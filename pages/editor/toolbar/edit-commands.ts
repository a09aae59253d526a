// What the toolbar and its keys do to the recording at the playhead.

import { toast } from 'sonner'
import { restoreTrimmedTail, setClipSound, splitClip, trimToEnd } from '../../model/clip-edits'
import { roomForZoom } from '../../model/placement'
import { selectedId } from '../../model/selection'
import { deleteSelected } from '../../model/selection-edits'
import { addZoom } from '../../model/zoom-edits'
import type { ShortcutAction } from '../../shell/shortcuts'
import type { Editor } from '../editor'
import type { SuggestionOutcome } from '../session/cursor-tracking'

function addZoomAtPlayhead({ session, transport }: Editor): void {
  const span = roomForZoom(session.state.document, transport.timelineMs, session.state.durationSec * 1000)
  if (span) return session.commit((document) => addZoom(document, span))
  toast.error('Cannot place zoom here', {
    description: 'Zoom already exists here or there is not enough room before the next zoom or clip end.',
  })
}

const suggestionNotices: Readonly<Record<Exclude<SuggestionOutcome, 'ok'>, [title: string, description?: string]>> = {
  looped: ['Suggested zooms are unavailable while cursor looping is enabled.'],
  'no-telemetry': ['No usable cursor telemetry', 'The recording does not include enough cursor movement data.'],
  'no-interactions': ['No clear interaction moments found', 'Try a recording with pauses or clicks around important actions.'],
  'no-slots': ['No auto-zoom slots available', 'Detected dwell points overlap existing zoom regions.'],
}

async function suggestZooms({ session, tracking }: Editor): Promise<void> {
  const before = session.state.document.zoomRegions.length
  const outcome = await tracking.suggestZooms()
  if (outcome === 'ok') {
    const added = session.state.document.zoomRegions.length - before
    toast.success(`Added ${added} interaction-based zoom suggestion${added === 1 ? '' : 's'}`)
    return
  }
  const [title, description] = suggestionNotices[outcome]
  toast.info(title, { description })
}

function toggleClipMute({ session }: Editor): void {
  session.commit((document) => {
    const clip = document.clipRegions.find(({ id }) => id === selectedId(document, 'clip'))
    return clip ? setClipSound(document, clip.id, { muted: !clip.muted }) : document
  })
}

export const editCommands = {
  addZoom: addZoomAtPlayhead,
  suggestZooms: (editor: Editor) => void suggestZooms(editor),
  splitClip: ({ session, transport }: Editor) => session.commit((document) => splitClip(document, transport.timelineMs)),
  trimToEnd: ({ session, transport }: Editor) => session.commit((document) => trimToEnd(document, transport.timelineMs)),
  restoreTail: ({ session }: Editor) => session.commit((document) => restoreTrimmedTail(document, session.state.durationSec * 1000)),
  deleteSelected: ({ session }: Editor) => session.commit(deleteSelected),
  muteClip: toggleClipMute,
}

/** The commands that have keys of their own, which the user may change. */
export const commandKeys = ['addZoom', 'splitClip', 'trimToEnd', 'deleteSelected', 'muteClip'] as const satisfies readonly (ShortcutAction & keyof typeof editCommands)[]
