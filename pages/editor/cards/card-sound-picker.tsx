import { cardMusicTracks, type CardAudio } from '../../model/cards'
import { ValueSlider } from '../../panels/value-slider'
import { percent } from '../../panels/value-texts'
import { OptionChips, useFileChooser } from './studio-fields'

const largestSoundBytes = 8 * 1024 ** 2
const modes = [{ value: 'none', label: 'None' }, { value: 'builtin', label: 'Built-in' }, { value: 'upload', label: 'Upload' }] as const
const tracks = cardMusicTracks.map(({ id, label }) => ({ value: id, label }))

export interface CardSoundPickerProps {
  audio: CardAudio
  setAudio: (changes: Partial<CardAudio>) => void
}

/** What is heard with a card. */
export function CardSoundPicker({ audio, setAudio }: CardSoundPickerProps) {
  const chooser = useFileChooser({
    accept: 'audio/*',
    isWanted: ({ type, size }) => type.startsWith('audio/') && size <= largestSoundBytes,
    onRead: (dataUrl) => setAudio({ mode: 'upload', dataUrl }),
  })
  return (
    <>
      {chooser.field}
      <OptionChips label="Sound" options={modes} value={audio.mode} onSelect={(mode) => (mode === 'upload' ? chooser.open() : setAudio({ mode }))} />
      {audio.mode === 'builtin' && (
        <OptionChips label="Track" options={tracks} value={tracks.find(({ value }) => value === audio.trackId)?.value ?? null} onSelect={(trackId) => setAudio({ trackId })} />
      )}
      {audio.mode === 'upload' && audio.dataUrl && <p className="text-xs text-muted-foreground">Custom audio loaded.</p>}
      {audio.mode !== 'none' && (
        <ValueSlider label="Volume" min={0} max={1} step={0.05} value={audio.volume} formatValue={percent} onChange={(volume) => setAudio({ volume })} />
      )}
    </>
  )
}
