// The bar before a take: what to record, with which devices, and the way to everything else.

import { DotsThreeIcon, HouseIcon, MinusIcon, RecordIcon, TimerIcon, WaveformIcon, XIcon } from '@phosphor-icons/react'
import { useEffect, useState } from 'react'
import { toast } from 'sonner'
import { errorText } from '../../../bridge/error-text'
import type { AppApi } from '../../../bridge/operations'
import { ProjectsList } from '../../home/library/projects-list'
import { chooseRecordingsFolder } from '../../shell/choose-recordings-folder'
import { useScopedTranslator } from '../../shell/i18n'
import { pageObjects } from '../../shell/page-objects'
import { restWhile } from '../../shell/rest-while'
import { Button } from '../../shell/ui/button'
import { choiceIsTheSystems } from '../../shell/system-picker'
import { BarButton } from './bar-button'
import { BarSeparator } from './bar-separator'
import { CountdownDelayPopover } from './countdown-delay-popover'
import { MicrophoneButton, WebcamButton, type CameraProps, type ControlsProps } from './device-buttons'
import { HudHeading, HudPopover } from './hud-popover'
import { HudMoreMenu } from './more-menu'
import { useLaunchPopoverCoordinator } from './popover-coordinator'
import { HudRepoPicker } from './repo-picker'
import { HudSourcesPopover } from './sources-popover'
import { useHudEnvironment } from './use-hud-environment'
import { useHudLibrary } from './use-hud-library'
import { useSelectedSource } from './use-selected-source'

/**
 * A rejected call is turned into the same shape as a refusal, so both end in one toast; a refusal
 * without a reason gets the fixed text. Without a host the answer is undefined and nothing is
 * told.
 */
async function openNarrationTester(): Promise<void> {
  const answer = await pageObjects.appApi?.openNarrationTester().catch((error: unknown) => ({ ok: false, error: errorText(error) }))
  if (answer?.ok === false) toast.error(answer.error ?? 'The narration tester could not be opened.')
}

/**
 * What the caller passes besides recorder and state goes on untouched to the webcam button. The
 * projects popover has no visible button of its own: its trigger is an empty span that gives it a
 * place, and the More menu has the coordinator open it.
 */
export function IdleControls({ recorder, state, ...camera }: ControlsProps & CameraProps) {
  const t = useScopedTranslator('launch')
  const coordinator = useLaunchPopoverCoordinator()
  const environment = useHudEnvironment()
  const library = useHudLibrary()
  const [sourceName, selectSource] = useSelectedSource()
  // False until the answer has come, so the source button is there at first and goes only once the
  // choice proves to be the system's.
  const [systemPicks, setSystemPicks] = useState(false)
  // Stricter than the bar's layout: a phase that is neither running nor finishing still shows
  // these controls, but Record works only when the phase is exactly idle.
  const busy = state.phase !== 'idle'

  useEffect(() => {
    // The platform can still be unknown at the first render, hence the dependency. On other
    // systems nothing is asked and the source button stays.
    if (environment.platform === 'linux') void choiceIsTheSystems(pageObjects.appApi!).then(setSystemPicks)
  }, [environment.platform])

  // The order matters: callOff is awaited before the host opens another page or closes the bar,
  // and if it fails, go does not run. The failure itself is swallowed. The button that hides the
  // bar does not come this way and calls nothing off.
  const leave = (go: (host: AppApi) => unknown) => void restWhile(async () => {
    await recorder?.callOff()
    if (pageObjects.appApi) await go(pageObjects.appApi)
  }).catch(() => {})
  // A delay of 3 reads "3 s" in the label and "3s" beside a filled icon; 0 gives the icon alone
  // and the text for no delay. Capture protection counts as unsupported while the platform is
  // unknown. The project browser opens only after the library's refresh has succeeded, so that its
  // list is up to date.
  return (
    <>
      <BarButton label={t('recording.backToHome')} onClick={() => leave((host) => host.openHome())}>
        <HouseIcon size={18} />
      </BarButton>
      <BarSeparator />
      {!systemPicks && (
        <>
          <HudSourcesPopover selectedSource={sourceName ?? t('recording.screen')} onSourceSelect={selectSource} />
          <BarSeparator />
        </>
      )}
      <HudRepoPicker />
      {environment.hasNarrationTester && (
        <BarButton label="Narration tester — script → audio" onClick={() => void openNarrationTester()}>
          <WaveformIcon size={18} />
        </BarButton>
      )}
      <BarSeparator />
      <MicrophoneButton recorder={recorder} state={state} />
      <WebcamButton recorder={recorder} state={state} {...camera} />
      <CountdownDelayPopover
        countdownDelay={state.countdownDelay}
        onSelectDelay={(seconds) => recorder?.setCountdownDelay(seconds)}
        trigger={
          <BarButton label={`${t('recording.countdownDelay')}: ${state.countdownDelay ? `${state.countdownDelay} s` : t('recording.noDelay')}`} active={state.countdownDelay > 0} className="gap-1">
            <TimerIcon size={18} weight={state.countdownDelay > 0 ? 'fill' : 'regular'} />
            {state.countdownDelay > 0 && <span className="text-xs font-semibold tabular">{state.countdownDelay}s</span>}
          </BarButton>
        }
      />
      <Button onClick={() => recorder?.toggle()} disabled={busy} className="mx-1.5 h-9 rounded-[10px] px-3.5 font-semibold">
        <RecordIcon size={18} weight="fill" />
        {t('recording.record')}
      </Button>
      <BarSeparator />
      <HudPopover id="projects" label="Projects" trigger={<span aria-hidden className="size-0 self-start" />}>
        <HudHeading>Projects</HudHeading>
        <ProjectsList
          entries={library.projects}
          recordings={library.recordings}
          onOpenProject={(path) => {
            // Opening a project does not close the popover by itself, so the coordinator is asked
            // first.
            coordinator.requestClose('projects')
            library.openProject(path)
          }}
          onOpenRecording={(path) => {
            // The same order as for a project: the popover is given up before the recording opens.
            coordinator.requestClose('projects')
            library.openRecording(path)
          }}
        />
      </HudPopover>
      <HudMoreMenu
        trigger={<BarButton label={t('recording.more')}><DotsThreeIcon size={20} weight="bold" /></BarButton>}
        supportsHudCaptureProtection={environment.platform !== null && environment.platform !== 'linux'}
        hideHudFromCapture={environment.hideHudFromCapture}
        onToggleHudCaptureProtection={() => void environment.toggleHudCaptureProtection()}
        onChooseRecordingsDirectory={() => void chooseRecordingsFolder()}
        onOpenVideoFile={library.openVideoFile}
        onOpenProjectBrowser={() => void library.refresh().then(() => coordinator.requestOpen('projects'))}
        appVersion={environment.appVersion}
      />
      <BarButton label={t('recording.hideHud')} onClick={() => pageObjects.appApi?.hudOverlayHide()}>
        <MinusIcon size={18} />
      </BarButton>
      <BarButton label={t('recording.closeApp')} onClick={() => leave((host) => host.hudOverlayClose())}>
        <XIcon size={18} />
      </BarButton>
    </>
  )
}
