// Whether a take is being recorded, from its first picture to its end: one answer for the bar, the tray and the services.

const recorders = new Set<'program' | 'page'>()
let follow: (recording: boolean) => unknown = () => {}

export const isRecording = () => recorders.size > 0

/** Called whenever a recording begins or ends, whoever makes it. */
export function followRecording(follower: typeof follow): void {
  follow = follower
}

/** Answers what the followers do about it. */
export function noteRecorder(recorder: 'program' | 'page', records: boolean): unknown {
  const before = isRecording()
  if (records) recorders.add(recorder)
  else recorders.delete(recorder)
  return isRecording() === before ? undefined : follow(records)
}
