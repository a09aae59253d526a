/*
 * Checks that the microphone chosen in one recorder is the one that the next recorder loads, also
 * when the choice goes back to no device of its own. Each recorder gets a small host object whose
 * calls are forwarded to the real settings handlers on a test desktop. What one recorder writes
 * there, the next one reads.
 */
import { userDataDir } from '../../../testing/own-user-data'
import { expect, test } from 'vitest'
import type { AppApi } from '../../../bridge/operations'
import { pack, unpack } from '../../../bridge/wire'
import { registerSettingsIpc } from '../../../host/settings-ipc'
import { useHostDesktop } from '../../../testing/host-desktop'
import { ScreenRecorder } from './screen-recorder'

test("who goes back to the system's microphone has it in the next bar, too", async () => {
  const desktop = useHostDesktop(userDataDir)
  registerSettingsIpc()
  let settled: Promise<unknown> = Promise.resolve()
  // Packing and unpacking sends the arguments through the wire's own form, `undefined` included.
  // The promise of the last call is kept in `settled`, since `setSound` is not awaited below.
  const ask = (channel: string) => (...args: unknown[]) => (settled = desktop.ask(channel, ...(unpack(pack(args)) as unknown[])))
  const host = {
    onStopRecordingFromTray: () => () => {}, onRecordingInterrupted: () => () => {},
    getCountdownDelay: ask('get-countdown-delay'), getRecordingAudioLabConfig: ask('get-recording-audio-lab-config'),
    getRecordingPreferences: ask('get-recording-preferences'), setRecordingPreferences: ask('set-recording-preferences'),
  } as unknown as AppApi
  const openBar = async () => {
    const recorder = new ScreenRecorder(host, { alert: async () => {}, toast: () => {} })
    recorder.connect()
    await recorder.settingsLoaded
    return recorder
  }
  const microphones: (string | undefined)[] = []
  // 'headset' has to come first: only with a device already stored does the second round show that
  // `undefined` replaces it.
  for (const microphoneDeviceId of ['headset', undefined]) {
    (await openBar()).setSound({ microphoneEnabled: true, microphoneDeviceId })
    await settled
    microphones.push((await openBar()).state.getState().microphoneDeviceId)
  }
  expect(microphones).toEqual(['headset', undefined])
})
