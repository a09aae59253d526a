/*
 * Draws the popover in which the user switches system audio, turns the microphone off or picks an
 * input device. It keeps no choice of its own: the current settings come in as props, and each
 * press goes back out through a callback. Only the closing is done here, through the popover
 * coordinator under the id "mic". Each listed device is a row that measures its own level.
 */
import { MicrophoneIcon, MicrophoneSlashIcon, SpeakerHighIcon, SpeakerSlashIcon } from '@phosphor-icons/react'
import type { ReactNode } from 'react'
import { useScopedTranslator } from '../../shell/i18n'
import type { InputDevice } from '../devices/input-devices'
import { LevelMeter } from '../devices/level-meter'
import { useMicrophoneLevel } from '../devices/microphone-level'
import { HudDivider, HudHeading, HudHint, HudMenuItem, HudPopover } from './hud-popover'
import { useLaunchPopoverCoordinator } from './popover-coordinator'

/**
 * The settings and the callbacks that change them travel in pairs; a press shows here only once
 * the owner passes the new value back.
 */
export interface MicrophonePopoverProps {
  trigger: ReactNode
  disabled: boolean
  systemAudioEnabled: boolean
  onToggleSystemAudio: () => void
  microphoneEnabled: boolean
  onDisableMicrophone: () => void
  /** Null while they are being listed. */
  devices: InputDevice[] | null
  /**
   * Marks a row only while the microphone is enabled; with undefined no device matches.
   */
  selectedDeviceId: string | undefined
  onSelectDevice: (deviceId: string) => void
}

/**
 * Three states of devices look different: null shows neither rows nor a hint, an empty list says
 * that no microphone was found, and a filled list shows its rows, headed by a hint as long as the
 * microphone is off. In the system audio row the icon shows the present state, but the text names
 * what a press will do.
 */
export function MicrophonePopover(props: MicrophonePopoverProps) {
  const t = useScopedTranslator('launch')
  const { requestClose } = useLaunchPopoverCoordinator()
  const { systemAudioEnabled, microphoneEnabled, devices } = props
  return (
    <HudPopover id="mic" trigger={props.trigger} disabled={props.disabled} align="start" label={t('recording.microphone')}>
      <HudHeading>{t('recording.microphone')}</HudHeading>
      <HudMenuItem
        selected={systemAudioEnabled}
        icon={systemAudioEnabled ? <SpeakerHighIcon size={18} weight="fill" /> : <SpeakerSlashIcon size={18} />}
        onClick={props.onToggleSystemAudio}
      >
        {t(systemAudioEnabled ? 'recording.disableSystemAudio' : 'recording.enableSystemAudio')}
      </HudMenuItem>
      {microphoneEnabled && (
        <HudMenuItem
          icon={<MicrophoneSlashIcon size={18} />}
          onClick={() => {
            // This is the one entry that asks the popover to close. Toggling system audio or
            // picking a device sends no such request, so several things can be set in one visit.
            props.onDisableMicrophone()
            requestClose('mic')
          }}
        >
          {t('recording.turnOffMicrophone')}
        </HudMenuItem>
      )}
      <HudDivider />
      {!microphoneEnabled && !!devices?.length && <HudHint>{t('recording.selectMicToEnable')}</HudHint>}
      {devices?.map((device) => (
        <MicrophoneDeviceItem
          key={device.deviceId}
          device={device}
          selected={microphoneEnabled && device.deviceId === props.selectedDeviceId}
          onSelect={() => props.onSelectDevice(device.deviceId)}
        />
      ))}
      {devices?.length === 0 && <HudHint>{t('recording.noMicrophonesFound')}</HudHint>}
    </HudPopover>
  )
}

/** Shows its own level, so that the right one among several is found by speaking. */
function MicrophoneDeviceItem({ device, selected, onSelect }: { device: InputDevice; selected: boolean; onSelect: () => void }) {
  // A hook cannot be called in a loop whose length changes, which is why each device is a
  // component of its own. The level is read for every listed device, not just the selected one.
  const level = useMicrophoneLevel(device.deviceId)
  // A device that is not in use wears the crossed-out microphone, so with the microphone off all
  // rows do.
  const Icon = selected ? MicrophoneIcon : MicrophoneSlashIcon
  return (
    <HudMenuItem
      selected={selected}
      icon={<Icon size={18} weight={selected ? 'fill' : 'regular'} />}
      aside={<LevelMeter level={level} className="w-16 shrink-0" />}
      onClick={onSelect}
    >
      {device.label}
    </HudMenuItem>
  )
}
