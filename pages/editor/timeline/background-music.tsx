/*
 * Lets the user add, level and remove the single sound held in the document's backgroundMusic
 * field. The button asks for a file and writes a fresh entry, and the strip is drawn only while
 * that field is filled. Both write through session.change and keep no state of their own, so what
 * is on screen follows from the document.
 */
import { MusicNotesPlusIcon, MusicNotesIcon, XIcon } from '@phosphor-icons/react'
import { newBackgroundMusic, type BackgroundMusic } from '../../model/audio'
import { clampUnit } from '../../model/values'
import { pathBaseName } from '../../model/wording'
import { Button } from '../../shell/ui/button'
import { Slider } from '../../shell/ui/slider'
import { Tip } from '../../shell/ui/tip'
import { useEditor, useSession } from '../editor'
import { askForSound, tellUnreadableSound } from '../toolbar/add-sound'

export function AddMusicButton() {
  const { session } = useEditor()
  const choose = () =>
    session.ifStillOpen(askForSound, (sound) => {
      // Null means that no file was chosen, which needs no answer. A length of 0 means that the
      // file could not be measured, which the user is told, and the document stays as it was.
      if (!sound) return
      if (sound.lengthMs <= 0) return tellUnreadableSound()
      session.change({ backgroundMusic: newBackgroundMusic(sound.path) })
    })
  return (
    <Button variant="ghost" size="sm" className="h-6 px-2 text-[11px]" onClick={() => void choose()}>
      <MusicNotesPlusIcon size={14} />
      Add background music
    </Button>
  )
}

/** The music under the whole video. */
export function BackgroundMusicStrip() {
  const music = useSession((state) => state.document.backgroundMusic)
  return music && <Strip music={music} />
}

function Strip({ music }: { music: BackgroundMusic }) {
  const { session } = useEditor()
  // The document holds the volume as a fraction, while the slider works in whole percent: 0.256
  // shows as 26%, and a move to 40 is stored as 0.4. The rounded number is written back only when
  // the slider moves.
  const percent = Math.round(music.volume * 100)
  return (
    <div data-testid="background-music" className="mx-3 mt-2 flex h-7 shrink-0 items-center gap-2 rounded-lg bg-emerald-600/10 pr-1 pl-2.5 text-xs text-emerald-900 dark:text-emerald-200">
      <MusicNotesIcon size={14} weight="fill" className="shrink-0" />
      <span className="truncate font-medium">{music.name ?? pathBaseName(music.audioPath)}</span>
      <span className="shrink-0 opacity-75">· loops whole video</span>
      <span className="ml-auto shrink-0 opacity-75">Vol</span>
      <Slider
        aria-label="Background music volume"
        className="h-4 w-28 shrink-0 [&_[role=slider]]:size-3.5"
        min={0}
        max={100}
        value={[percent]}
        onValueChange={([level]) => session.change({ backgroundMusic: { ...music, volume: clampUnit(level / 100) } })}
      />
      <span className="w-9 shrink-0 text-right tabular">{percent}%</span>
      <Tip text="Remove background music">
        <Button variant="ghost" size="icon" className="size-5.5 text-current" aria-label="Remove background music" onClick={() => session.change({ backgroundMusic: null })}>
          <XIcon size={12} weight="bold" />
        </Button>
      </Tip>
    </div>
  )
}
