// The bar's microphone and camera: what is on, and which one.

import { MicrophoneIcon, MicrophoneSlashIcon, VideoCameraIcon, VideoCameraSlashIcon } from '@phosphor-icons/react'
import { useEffect } from 'react'
import { useScopedTranslator } from '../../shell/i18n'
import { pickInput, useInputDevices } from '../devices/input-devices'
import type { ScreenRecorder, ScreenRecorderState } from '../take/screen-recorder'
import { BarButton } from './bar-button'
import { useHudPlace } from './hud-place'
import { MicrophonePopover } from './microphone-popover'
import { useLaunchPopoverCoordinator } from './popover-coordinator'
import { useCameraPreview } from './use-camera-preview'
import { WebcamPopover } from './webcam-popover'

/**
 * `recorder` may be null; the buttons are drawn all the same, and their calls to it do nothing.
 */
export interface ControlsProps { recorder: ScreenRecorder | null; state: ScreenRecorderState }
export interface CameraProps {
  /** The wish for the camera's picture beside the bar. */
  floatingCamera: boolean
  /**
   * Gets the new wish itself, not a request to flip it.
   */
  onFloatingCamera: (wanted: boolean) => void
}

/**
 * The microphone's button with its popover, which also switches the system's sound. The popover is
 * disabled in every phase but 'idle'.
 */
export function MicrophoneButton({ recorder, state }: ControlsProps) {
  const t = useScopedTranslator('launch')
  const { isOpen } = useLaunchPopoverCoordinator()
  const { microphoneEnabled, microphoneDeviceId, systemAudioEnabled, chosen } = state
  // The list is wanted while the microphone is on, and also while the popover is open, so that a
  // device can be picked before anything is turned on.
  const devices = useInputDevices('microphone', microphoneEnabled || isOpen('mic'))
  // Picks by the user's choice in `chosen`, not by the device in use, so a chosen microphone that
  // returns can be taken up again. Until there is a list, the recorder's own id stands.
  const selectedDeviceId = devices ? pickInput(devices, chosen.microphoneDeviceId) : microphoneDeviceId
  // The list's 'default' is kept in the recorder's state as undefined. Both ways out, the effect
  // and a pick in the popover, go through this.
  const storedId = (id: string | undefined) => (id === 'default' ? undefined : id)

  // The chosen microphone has gone, or is back: the take is made with the one that is shown.
  useEffect(() => {
    // An empty or absent list changes nothing. The comparison needs the stored form: 'default'
    // against undefined would always differ, and the recorder would be told again of a device it
    // already has. Once the state holds the new id, the two sides agree and the effect rests.
    if (microphoneEnabled && devices?.length && storedId(selectedDeviceId) !== microphoneDeviceId) {
      recorder?.recordWith({ microphoneDeviceId: storedId(selectedDeviceId) })
    }
  }, [recorder, devices, microphoneEnabled, microphoneDeviceId, selectedDeviceId])

  return (
    <MicrophonePopover
      disabled={state.phase !== 'idle'}
      systemAudioEnabled={systemAudioEnabled}
      onToggleSystemAudio={() => recorder?.setSound({ systemAudioEnabled: !systemAudioEnabled })}
      microphoneEnabled={microphoneEnabled}
      onDisableMicrophone={() => recorder?.setSound({ microphoneEnabled: false })}
      devices={devices}
      selectedDeviceId={selectedDeviceId}
      onSelectDevice={(id) => recorder?.setSound({ microphoneEnabled: true, microphoneDeviceId: storedId(id) })}
      trigger={
        <BarButton label={t(microphoneEnabled ? 'recording.disableMicrophone' : 'recording.enableMicrophone')} active={microphoneEnabled}>
          {microphoneEnabled ? <MicrophoneIcon size={18} weight="fill" /> : <MicrophoneSlashIcon size={18} />}
        </BarButton>
      }
    />
  )
}

/**
 * The camera's button, built like the microphone's, with a preview and the wish for a floating
 * picture added. That wish belongs to the owner, not to the recorder.
 */
export function WebcamButton({ recorder, state, floatingCamera, onFloatingCamera }: ControlsProps & CameraProps) {
  const t = useScopedTranslator('launch')
  // While `cut` is set, the popover can't toggle the floating picture.
  const { cut } = useHudPlace()
  const { isOpen } = useLaunchPopoverCoordinator()
  const { webcamEnabled, webcamDeviceId, chosen } = state
  const devices = useInputDevices('camera', webcamEnabled || isOpen('webcam'))
  // As with the microphone, the user's choice decides once there is a list, and the recorder's id
  // before that.
  const selectedDeviceId = devices ? pickInput(devices, chosen.webcamDeviceId) : webcamDeviceId
  // Follows the id that the popover marks as selected, so picture and mark agree even before the
  // recorder has taken the device over.
  const previewRef = useCameraPreview(selectedDeviceId)

  // As with the microphone.
  useEffect(() => {
    // Ids are compared as they are; the camera has no 'default' to translate.
    if (webcamEnabled && devices?.length && selectedDeviceId !== webcamDeviceId) recorder?.recordWith({ webcamDeviceId: selectedDeviceId })
  }, [recorder, devices, webcamEnabled, webcamDeviceId, selectedDeviceId])

  return (
    <WebcamPopover
      disabled={state.phase !== 'idle'}
      webcamEnabled={webcamEnabled}
      onDisableWebcam={() => {
        recorder?.setWebcam({ webcamEnabled: false })
        // Turning the camera off also restores the wish for the floating picture, so a picture
        // hidden earlier is wanted again when the camera is next turned on.
        onFloatingCamera(true)
      }}
      canToggleFloatingPreview={!cut}
      showFloatingWebcamPreview={floatingCamera}
      onToggleFloatingPreview={() => onFloatingCamera(!floatingCamera)}
      previewRef={previewRef}
      videoDevices={devices}
      selectedVideoDeviceId={selectedDeviceId}
      onSelectVideoDevice={(id) => recorder?.setWebcam({ webcamEnabled: true, webcamDeviceId: id })}
      trigger={
        <BarButton label={t(webcamEnabled ? 'recording.disableWebcam' : 'recording.enableWebcam')} active={webcamEnabled}>
          {webcamEnabled ? <VideoCameraIcon size={18} weight="fill" /> : <VideoCameraSlashIcon size={18} />}
        </BarButton>
      }
    />
  )
}
