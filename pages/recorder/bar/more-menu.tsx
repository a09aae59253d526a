/*
 * Draws the bar's menu for what is needed less often: signing out, hiding the bar from the video,
 * opening folders, files and projects, and choosing theme and language. Theme, language and
 * account come from shared hooks, the rest from props. Most entries pass through one helper that
 * closes the menu and then carries out the choice. Entries that do not apply are left out rather
 * than disabled.
 */
import { DesktopIcon, EyeIcon, EyeSlashIcon, FilmStripIcon, FolderIcon, MoonIcon, SignOutIcon, StackIcon, SunIcon, TranslateIcon } from '@phosphor-icons/react'
import type { ReactNode } from 'react'
import { localeDisplayNames, supportedLocales } from '../../../locales/catalog'
import { useAuthStatus } from '../../account/auth-status'
import { getReporterBridge } from '../../account/reporter-bridge'
import { useI18n, useScopedTranslator } from '../../shell/i18n'
import { themePreferences, useTheme, type ThemePreference } from '../../shell/theme'
import { HudDivider, HudHeading, HudMenuItem, HudPopover } from './hud-popover'
import { useLaunchPopoverCoordinator } from './popover-coordinator'

/**
 * Typed as a Record over ThemePreference, so that a preference added there without an icon here
 * fails to compile.
 */
const themeIcons: Record<ThemePreference, ReactNode> = {
  light: <SunIcon size={18} />,
  dark: <MoonIcon size={18} />,
  system: <DesktopIcon size={18} />,
}

export interface HudMoreMenuProps {
  trigger: ReactNode
  /**
   * When false, the entry for capture protection is missing altogether, whatever
   * hideHudFromCapture says.
   */
  supportsHudCaptureProtection: boolean
  /**
   * True marks the entry as selected and gives it the crossed-out eye; icon and text both tell the
   * present state, not what a press will do.
   */
  hideHudFromCapture: boolean
  onToggleHudCaptureProtection: () => void
  onChooseRecordingsDirectory: () => void
  onOpenVideoFile: () => void
  onOpenProjectBrowser: () => void
  /**
   * An empty string leaves out the version line at the foot of the menu.
   */
  appVersion: string
}

export function HudMoreMenu(props: HudMoreMenuProps) {
  const t = useScopedTranslator('launch')
  const { locale, setLocale } = useI18n()
  const { preference, setPreference } = useTheme()
  const { requestClose } = useLaunchPopoverCoordinator()
  // May be absent, hence the optional chaining below. The logout entry asks for loggedIn itself,
  // so a status that merely carries a tester does not bring it up.
  const account = useAuthStatus()
  // Takes a choice and returns the click handler for it, so nothing happens during rendering:
  // closing(() => setLocale(choice)) runs setLocale only on the press. The menu is asked to close
  // before the choice runs, so it closes even if the choice throws. The capture protection entry
  // is not wrapped and sends no request to close, which lets its new state be seen in place. A
  // logout that fails is ignored, and the menu closes all the same.
  const closing = (choose: () => void) => () => {
    requestClose('more')
    choose()
  }
  return (
    <HudPopover id="more" trigger={props.trigger} align="end" label={t('recording.more')}>
      {account?.loggedIn && (
        <>
          <HudMenuItem icon={<SignOutIcon size={18} />} onClick={closing(() => void getReporterBridge()?.logout().catch(() => {}))}>
            Logout Wrenlow ({account.name})
          </HudMenuItem>
          <HudDivider />
        </>
      )}
      {props.supportsHudCaptureProtection && (
        <HudMenuItem
          selected={props.hideHudFromCapture}
          icon={props.hideHudFromCapture ? <EyeSlashIcon size={18} /> : <EyeIcon size={18} />}
          onClick={props.onToggleHudCaptureProtection}
        >
          {t(props.hideHudFromCapture ? 'recording.hideHudFromVideo' : 'recording.showHudInVideo')}
        </HudMenuItem>
      )}
      <HudMenuItem icon={<FolderIcon size={18} />} onClick={closing(props.onChooseRecordingsDirectory)}>
        {t('recording.recordingsFolder')}
      </HudMenuItem>
      <HudMenuItem icon={<FilmStripIcon size={18} />} onClick={closing(props.onOpenVideoFile)}>
        {t('recording.openVideoFile')}
      </HudMenuItem>
      <HudMenuItem icon={<StackIcon size={18} />} onClick={closing(props.onOpenProjectBrowser)}>
        {t('recording.openProject')}
      </HudMenuItem>
      <HudDivider />
      <HudHeading>{t('recording.appearance')}</HudHeading>
      {themePreferences.map((choice) => (
        <HudMenuItem key={choice} selected={choice === preference} icon={themeIcons[choice]} onClick={closing(() => setPreference(choice))}>
          {t(`common.${choice}`)}
        </HudMenuItem>
      ))}
      <HudDivider />
      <HudHeading>{t('recording.language')}</HudHeading>
      {supportedLocales.map((choice) => (
        <HudMenuItem key={choice} lang={choice} selected={choice === locale} icon={<TranslateIcon size={18} />} onClick={closing(() => setLocale(choice))}>
          {localeDisplayNames[choice]}
        </HudMenuItem>
      ))}
      {props.appVersion && <p className="pt-2.5 pb-1.5 text-center text-[11px] text-faint-foreground select-text">v{props.appVersion}</p>}
    </HudPopover>
  )
}
