/*
 * Draws full-height messages for three situations: a video that is loading, an error with ways
 * out, and a failed drawing of the editor with a way to try again. The views keep no state of
 * their own; the error's text and the retry action come in as props, and Centred gives them the
 * same layout.
 */
import { FilmSlateIcon } from '@phosphor-icons/react'
import type { ReactNode } from 'react'
import { useI18n } from '../shell/i18n'
import { pageObjects } from '../shell/page-objects'
import { Button } from '../shell/ui/button'
import { LoadingRing } from '../shell/ui/loading-ring'
import { ProjectsPopover } from './projects/projects-popover'

/** Nothing is said about a load that takes no longer than a glance. */
export function LoadingView() {
  const { t } = useI18n()
  // The backwards fill holds the animation's first frame during the 0.25 s delay. Without it the
  // ring and text would show at once and then fade in.
  return (
    <Centred>
      <div role="status" className="flex animate-fade-in flex-col items-center gap-4 text-muted-foreground [animation-delay:0.25s] [animation-fill-mode:backwards]">
        <LoadingRing className="size-7" />
        {t('editor.loadingVideo')}
      </div>
    </Centred>
  )
}

/**
 * Clicking the home button does nothing when appApi is absent, and a rejected openHome is
 * swallowed.
 */
export function ErrorView({ text }: { text: string }) {
  const { t } = useI18n()
  return (
    <Centred>
      <div className="flex max-w-md flex-col items-center text-center">
        <FilmSlateIcon size={40} weight="light" className="text-faint-foreground" />
        <p role="alert" className="mt-4 mb-6 text-[15px] leading-relaxed text-pretty wrap-anywhere select-text">{text}</p>
        <div className="flex gap-2">
          <Button variant="outline" size="lg" onClick={() => void pageObjects.appApi?.openHome().catch(() => {})}>
            {t('editor.backToHome')}
          </Button>
          <ProjectsPopover align="center">
            <Button size="lg">Open Projects</Button>
          </ProjectsPopover>
        </div>
      </div>
    </Centred>
  )
}

/** The window's parts could not be drawn; what was edited is still there. */
export function CrashView({ onRetry }: { onRetry: () => void }) {
  return (
    <Centred>
      <div className="flex max-w-md flex-col items-center gap-6 text-center">
        <p role="alert" className="text-[15px] leading-relaxed text-pretty">Something went wrong while showing the editor. Your edits are safe.</p>
        <Button size="lg" onClick={onRetry}>Show the editor again</Button>
      </div>
    </Centred>
  )
}

/**
 * A const may stand below its uses here, as it is read only when a view renders.
 */
const Centred = ({ children }: { children: ReactNode }) => (
  <main data-window-drag className="grid h-full place-items-center p-8">
    {children}
  </main>
)
