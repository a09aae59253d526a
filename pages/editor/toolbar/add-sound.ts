import { toast } from 'sonner'
import { addAudio } from '../../model/audio-edits'
import { roomForSound } from '../../model/placement'
import { newTrackIndex } from '../../model/region'
import { soundLengthSec } from '../../media/sound-length'
import { pageObjects } from '../../shell/page-objects'
import type { Editor } from '../editor'

/** Null where nothing was chosen; a file that cannot be played has no length. */
export async function askForSound() {
  const picked = await pageObjects.appApi?.openAudioFilePicker().catch(() => null)
  if (!picked?.success || !picked.path) return null
  return { path: picked.path, lengthMs: Math.round(1000 * (await soundLengthSec(picked.path) ?? 0)) }
}

export const tellUnreadableSound = () =>
  void toast.error('Could not read audio file', { description: 'The selected file may be corrupted or in an unsupported format.' })

/** Asks for a file and puts it where the playhead stands now, on a row of its own. The film may play on while the user looks for it. */
export const addSound = ({ session, transport }: Editor, atMs = transport.pictureMs) => session.ifStillOpen(askForSound, (sound) => {
  if (!sound || !(transport.endMs > 0)) return
  const { path, lengthMs } = sound
  if (lengthMs <= 0) return tellUnreadableSound()
  const { audioRegions } = session.state.document
  const room = roomForSound(audioRegions, atMs, lengthMs, transport.endMs, newTrackIndex(audioRegions))
  if (typeof room !== 'string') return session.select((document) => addAudio(document, room.span, path, room.trackIndex))
  toast.error('Cannot place audio here', {
    description: room === 'at-end'
      ? 'There is no remaining space at the current playhead position.'
      : 'Audio region already exists at this location or not enough space available.',
  })
})
