/*
 * Turns the host's requests into recorder events and acknowledges each by its id. The answers are
 * remembered, so a repeated request is acknowledged again but not sent to the recorder twice.
 */
import { useEffect } from 'react'
import { pageObjects } from '../../shell/page-objects'
import type { ScreenRecorder } from '../take/screen-recorder'

/** Programs start and stop recordings through the host, which repeats a request until it is answered. */
export function useRemoteRecord(recorder: ScreenRecorder | null): void {
  useEffect(() => {
    if (!recorder) return
    const answers = new Map<string, Promise<{ recording: boolean }>>()
    const act = async (action: 'start' | 'stop') => {
      await recorder.settingsLoaded
      // Read before the event is sent: the answer tells the state the request met, not the one it
      // leads to.
      const answer = { recording: recorder.isRecording }
      recorder.send(action === 'start' ? 'record' : 'stop')
      return answer
    }
    return pageObjects.wrenlow?.onRemoteRecord(({ id, action }) => {
      const answer = answers.get(id) ?? act(action)
      answers.set(id, answer)
      void answer.then((result) => pageObjects.wrenlow?.remoteRecordAck(id, result))
    })
  }, [recorder])
}
