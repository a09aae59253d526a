/*
 * Lets the user choose no sound, a built-in track or a file, and passes each choice on as a
 * partial change of the audio settings. Choosing Upload sets nothing by itself: the mode changes
 * together with the file's data, once that has been read.
 */
import { cardMusicTracks, type CardAudio } from '../../model/cards'
import { ValueSlider } from '../../panels/value-slider'
import { percent } from '../../panels/value-texts'
import { OptionChips, useFileChooser } from './studio-fields'

const modes = [{ value: 'none', label: 'None' }, { value: 'builtin', label: 'Built-in' }, { value: 'upload', label: 'Upload' }] as const
const tracks = cardMusicTracks.map(({ id, label }) => ({ value: id, label }))

/**
 * Null accepts the file, a text says why it is refused. The declared type is checked first, as it
 * costs nothing; then the browser must really load some of the sound.
 */
async function refuseSound(file: File): Promise<string | null> {
  if (!file.type.startsWith('audio/')) return 'is not a sound file. Choose an MP3 or WAV file, for example.'
  const sound = new Audio()
  const url = URL.createObjectURL(file)
  // The handlers are set before the source, so neither answer can be missed. A failure resolves to
  // false instead of rejecting, which leads on to the line that frees the URL.
  const isReadable = await new Promise<boolean>((known) => {
    sound.onloadeddata = () => known(true)
    sound.onerror = () => known(false)
    sound.src = url
  })
  // Not earlier, as the element loads the file through this URL until the answer is there.
  URL.revokeObjectURL(url)
  return isReadable ? null : "can't be read as a sound. Choose another file, MP3 or WAV for example."
}

export interface CardSoundPickerProps {
  /** A film of the user's, which may have a sound already. */
  isClip: boolean
  audio: CardAudio
  setAudio: (changes: Partial<CardAudio>) => void
}

/** What is heard with a card. */
export function CardSoundPicker({ isClip, audio, setAudio }: CardSoundPickerProps) {
  const chooser = useFileChooser({
    accept: 'audio/*',
    largestMb: 8,
    refuse: refuseSound,
    onRead: (dataUrl) => setAudio({ mode: 'upload', dataUrl }),
  })
  // While the chooser is open the earlier mode stays in force. The other modes change `mode`
  // alone, so the data of an uploaded sound is not cleared by them.
  const selectMode = (mode: CardAudio['mode']) => {
    if (mode === 'upload') return chooser.open()
    chooser.forgetRefusal()
    setAudio({ mode })
  }
  return (
    <>
      <OptionChips label="Sound" options={modes} value={audio.mode} onSelect={selectMode} />
      {chooser.field}
      {isClip && audio.mode === 'none' && <p className="text-xs text-muted-foreground">The clip is heard with its own sound.</p>}
      {audio.mode === 'builtin' && (
        <>
          <OptionChips label="Track" options={tracks} value={tracks.find(({ value }) => value === audio.trackId)?.value ?? null} onSelect={(trackId) => setAudio({ trackId })} />
          <p className="text-xs text-muted-foreground">You hear it in the saved film, not in the preview.</p>
        </>
      )}
      {audio.mode === 'upload' && audio.dataUrl && <p className="text-xs text-muted-foreground">Custom audio loaded.</p>}
      {audio.mode !== 'none' && (
        <ValueSlider label="Volume" min={0} max={1} step={0.05} value={audio.volume} formatValue={percent} onChange={(volume) => setAudio({ volume })} />
      )}
    </>
  )
}
