import { makeColourVideo, makeCopiedVideo, makeCutOutVideo, makeNumberedVideo, makeTurnedVideo } from './numbered-video'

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
    makeCutOutVideo('cut-out-1s.webm'),
    // What was trimmed off is still in the file.
    makeCopiedVideo('trimmed-1.5s.mp4', (source) => ['-ss', '1.5', '-i', source]),
    makeCopiedVideo('picture-after-1s.mp4', (source) => ['-i', source, '-itsoffset', '1', '-i', source, '-map', '1:v', '-map', '0:a']),
    // A still screen: a frame every two seconds.
    makeNumberedVideo('still-8s.mp4', { seconds: 8, fps: 0.5, sound: false }),
  ])
}
