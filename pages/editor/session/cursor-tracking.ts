import type { CursorTelemetrySample } from '../../model/cursor'
import type { EditorDocument } from '../../model/editor-document'
import { addSuggestedZooms } from '../../model/zoom-edits'
import type { ZoomSuggestions } from '../../model/zoom-suggestions'
import { pageObjects } from '../../shell/page-objects'
import type { EditorSession, OpenedWork, SessionState, VideoSize } from './editor-session'

/** The recorder may still be writing the last samples while the editor opens. */
const REREAD_MS = 350
const MOST_REREADS = 12
/** Zooms are placed once no more samples have come for this long. */
const QUIET_MS = 500
/** Narrower pictures show everything large enough without zooms. */
const NARROWEST_RATIO = 1.2

const isNarrow = ({ width, height }: VideoSize) => width > 0 && height > 0 && width / height < NARROWEST_RATIO

/** Why no zooms were suggested: "looped", because a looped cursor path no longer meets its clicks. */
export type SuggestionOutcome = ZoomSuggestions['status'] | 'looped'

/** Reads where the pointer went in the opened recording, and places the first zooms of a new one. */
export class CursorTracking {
  private readonly session: EditorSession
  private readonly onZoomsPlaced: () => void
  private reading: OpenedWork | null = null
  private rereadTimer: ReturnType<typeof setTimeout> | undefined
  private quietTimer: ReturnType<typeof setTimeout> | undefined

  constructor(session: EditorSession, onZoomsPlaced: () => void = () => {}) {
    this.session = session
    this.onZoomsPlaced = onZoomsPlaced
  }

  start(): () => void {
    const stop = this.session.store.subscribe((state, before) => {
      if (state.work !== this.reading) this.follow(state.work)
      if (waitsFor(state) !== waitsFor(before) || state.cursorTelemetry !== before.cursorTelemetry) this.review(state)
    })
    this.follow(this.session.state.work)
    return () => {
      stop()
      this.reading = null
      clearTimeout(this.rereadTimer)
      clearTimeout(this.quietTimer)
    }
  }

  /** Places zooms at the clicks again, as the user asks for it. */
  async suggestZooms(): Promise<SuggestionOutcome> {
    const { work, document } = this.session.state
    if (document.loopCursor) return 'looped'
    if (work) {
      const samples = await readSamples(work)
      if (samples.length >= 2 && this.session.state.work === work) this.session.store.setState({ cursorTelemetry: samples })
    }
    const suggested = this.suggest(this.session.state.document)
    this.session.commit(() => suggested)
    return suggested.status
  }

  private follow(work: OpenedWork | null): void {
    clearTimeout(this.rereadTimer)
    clearTimeout(this.quietTimer)
    this.reading = work
    if (work) void this.read(work, MOST_REREADS)
  }

  private async read(work: OpenedWork, rereads: number): Promise<void> {
    const samples = await readSamples(work)
    if (this.reading !== work) return
    const { cursorTelemetry, awaitsAutoZooms } = this.session.state
    this.session.store.setState({
      cursorTelemetrySourcePath: work.sourcePath, ...(samples.length > cursorTelemetry.length && { cursorTelemetry: samples }),
    })
    if (awaitsAutoZooms && rereads > 0) this.rereadTimer = setTimeout(() => void this.read(work, rereads - 1), REREAD_MS)
  }

  /** Starts the wait for a moment's quiet anew, or ends it when this recording gets no zooms. */
  private review(state: SessionState): void {
    clearTimeout(this.quietTimer)
    if (!waitsFor(state)) return
    if (isNarrow(state.videoSize!)) return this.session.store.setState({ awaitsAutoZooms: false })
    if (state.cursorTelemetry.length < 2) return
    this.quietTimer = setTimeout(() => {
      if (waitsFor(this.session.state) && !this.session.state.document.loopCursor && this.session.complete(this.suggest).status === 'ok') this.onZoomsPlaced()
    }, QUIET_MS)
  }

  private readonly suggest = (document: EditorDocument) =>
    addSuggestedZooms(document, this.session.state.cursorTelemetry, this.session.state.durationSec * 1000)
}

/** Whether everything that zooms are placed by is known, and they are still wanted. */
const waitsFor = ({ awaitsAutoZooms, isPreviewReady, durationSec, videoSize, loading, isSwitching }: SessionState) =>
  awaitsAutoZooms && isPreviewReady && !loading && !isSwitching && durationSec > 0 && videoSize !== null

/** Without readable samples the editor works on, without a cursor of its own. */
export async function readSamples({ sourcePath }: OpenedWork): Promise<readonly CursorTelemetrySample[]> {
  const answer = await pageObjects.appApi?.getCursorTelemetry(sourcePath).catch(() => null)
  return (answer?.success && answer.samples) || []
}
