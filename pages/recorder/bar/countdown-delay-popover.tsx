/*
 * Offers the countdown's delays as a menu in a popover that opens from `trigger`. A pick is passed
 * to the owner, which holds the chosen delay, and then closes the popover.
 */
import { TimerIcon } from '@phosphor-icons/react'
import type { ReactNode } from 'react'
import { useScopedTranslator } from '../../shell/i18n'
import { HudHeading, HudMenuItem, HudPopover } from './hud-popover'
import { useLaunchPopoverCoordinator } from './popover-coordinator'

/**
 * In seconds. 0 is falsy and so gets the text for no delay, where 3 gives "3s".
 */
export const countdownDelayChoices = [0, 3, 5, 10]

export interface CountdownDelayPopoverProps {
  trigger: ReactNode
  /**
   * A value outside the choices, such as 7, leaves no item marked.
   */
  countdownDelay: number
  onSelectDelay: (seconds: number) => void
}

export function CountdownDelayPopover({ trigger, countdownDelay, onSelectDelay }: CountdownDelayPopoverProps) {
  const t = useScopedTranslator('launch')
  const { requestClose } = useLaunchPopoverCoordinator()
  return (
    <HudPopover id="countdown" trigger={trigger} label={t('recording.countdownDelay')}>
      <HudHeading>{t('recording.countdownDelay')}</HudHeading>
      {countdownDelayChoices.map((seconds) => (
        <HudMenuItem
          key={seconds}
          selected={seconds === countdownDelay}
          icon={<TimerIcon size={18} />}
          onClick={() => {
            onSelectDelay(seconds)
            // The id has to be the one given to `HudPopover` above.
            requestClose('countdown')
          }}
        >
          <span className="tabular">{seconds ? `${seconds}s` : t('recording.noDelay')}</span>
        </HudMenuItem>
      ))}
    </HudPopover>
  )
}
