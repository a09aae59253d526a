/*
 * Renders the camera menu of the bar. It keeps no state of its own: what is on and chosen comes in
 * as props, and every click goes back through a callback. With the webcam on, a mirrored preview
 * and the entry to turn it off stand above the devices; with it off, the device rows are what
 * remains.
 */
import { EyeIcon, EyeSlashIcon, VideoCameraIcon, VideoCameraSlashIcon } from '@phosphor-icons/react'
import type { ReactNode, Ref } from 'react'
import { useScopedTranslator } from '../../shell/i18n'
import type { InputDevice } from '../devices/input-devices'
import { HudDivider, HudHeading, HudHint, HudMenuItem, HudPopover } from './hud-popover'
import { useLaunchPopoverCoordinator } from './popover-coordinator'

export interface WebcamPopoverProps {
  trigger: ReactNode
  disabled: boolean
  webcamEnabled: boolean
  onDisableWebcam: () => void
  /**
   * Decides only whether the entry for the floating preview is offered; the next prop decides its
   * icon and wording.
   */
  canToggleFloatingPreview: boolean
  showFloatingWebcamPreview: boolean
  onToggleFloatingPreview: () => void
  /**
   * The video is rendered only while the webcam is enabled, so a callback passed here gets null
   * when it is turned off and can let go of the camera.
   */
  previewRef: Ref<HTMLVideoElement>
  /** Null while they are being listed. */
  videoDevices: InputDevice[] | null
  selectedVideoDeviceId: string | undefined
  onSelectVideoDevice: (deviceId: string) => void
}

/**
 * The device list has three states: null shows neither rows nor a hint, an empty one says that no
 * webcam was found, and a filled one gives the rows, with a hint to choose one while the webcam is
 * off.
 */
export function WebcamPopover(props: WebcamPopoverProps) {
  const t = useScopedTranslator('launch')
  const { requestClose } = useLaunchPopoverCoordinator()
  const { webcamEnabled, showFloatingWebcamPreview, videoDevices } = props
  return (
    <HudPopover id="webcam" trigger={props.trigger} disabled={props.disabled} label={t('recording.webcam')}>
      <HudHeading>{t('recording.webcam')}</HudHeading>
      {webcamEnabled && (
        <>
          <div className="flex shrink-0 justify-center py-2">
            <video
              ref={props.previewRef}
              muted
              autoPlay
              playsInline
              className="size-24 -scale-x-100 rounded-3xl bg-muted object-cover ring-1 ring-border"
            />
          </div>
          <HudMenuItem
            icon={<VideoCameraSlashIcon size={18} />}
            onClick={() => {
              props.onDisableWebcam()
              // The same id as the popover above carries; the two have to be changed together.
              requestClose('webcam')
            }}
          >
            {t('recording.turnOffWebcam')}
          </HudMenuItem>
          {props.canToggleFloatingPreview && (
            <HudMenuItem
              selected={showFloatingWebcamPreview}
              icon={showFloatingWebcamPreview ? <EyeIcon size={18} /> : <EyeSlashIcon size={18} />}
              onClick={props.onToggleFloatingPreview}
            >
              {t(showFloatingWebcamPreview ? 'recording.hideFloatingWebcamPreview' : 'recording.showFloatingWebcamPreview')}
            </HudMenuItem>
          )}
          <HudDivider />
        </>
      )}
      {!webcamEnabled && !!videoDevices?.length && <HudHint>{t('recording.selectWebcamToEnable')}</HudHint>}
      {videoDevices?.map((device) => {
        // The chosen id may still be set while the webcam is off, so both are checked. With the
        // webcam off and "a" chosen, row "a" keeps the crossed-out camera like the others.
        const selected = webcamEnabled && device.deviceId === props.selectedVideoDeviceId
        const Icon = selected ? VideoCameraIcon : VideoCameraSlashIcon
        return (
          <HudMenuItem
            key={device.deviceId}
            selected={selected}
            icon={<Icon size={18} weight={selected ? 'fill' : 'regular'} />}
            onClick={() => props.onSelectVideoDevice(device.deviceId)}
          >
            {device.label}
          </HudMenuItem>
        )
      })}
      {videoDevices?.length === 0 && <HudHint>{t('recording.noWebcamsFound')}</HudHint>}
    </HudPopover>
  )
}
