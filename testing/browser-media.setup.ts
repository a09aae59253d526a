import { makeColourVideo, makeNumberedVideo, makeTurnedVideo } from './numbered-video'

/** Files that the browser tests load from "/.cache/media/". */
export default async function setup(): Promise<void> {
  await Promise.all([
    makeNumberedVideo('numbered-6s.mp4', { seconds: 6 }),
    makeNumberedVideo('numbered-3s.webm', {
      seconds: 3,
      sound: false,
      encoding: ['-c:v', 'libvpx', '-b:v', '1M', '-auto-alt-ref', '1', '-lag-in-frames', '16'],
    }),
    makeTurnedVideo('turned-1s.mp4', { seconds: 1, sound: false }),
    makeColourVideo('colours-2s.mp4'),
    // A still screen: a frame every two seconds.
    makeNumberedVideo('still-8s.mp4', { seconds: 8, fps: 0.5, sound: false }),
  ])
}
