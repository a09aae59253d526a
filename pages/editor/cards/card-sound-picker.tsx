import { cardMusicTracks, type CardAudio } from '../../model/cards'
import { ValueSlider } from '../../panels/value-slider'
import { percent } from '../../panels/value-texts'
import { OptionChips, useFileChooser } from './studio-fields'

const modes = [{ value: 'none', label: 'None' }, { value: 'builtin', label: 'Built-in' }, { value: 'upload', label: 'Upload' }] as const
const tracks = cardMusicTracks.map(({ id, label }) => ({ value: id, label }))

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
    refuse: ({ type }) => (type.startsWith('audio/') ? null : 'is not a sound file. Choose an MP3 or WAV file, for example.'),
    onRead: (dataUrl) => setAudio({ mode: 'upload', dataUrl }),
  })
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
