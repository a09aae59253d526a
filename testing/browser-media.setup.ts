import { asHighEfficiency, makeColourVideo, makeCopiedVideo, makeCutOutVideo, makeDamagedVideo, makeNumberedVideo, makeTurnedVideo, withEdits } from './numbered-video'

const h264 = ['-c:v', 'libx264', '-preset', 'veryfast', '-crf', '16', '-bf', '0', '-g', '30', '-pix_fmt', 'yuv420p', '-c:a', 'aac']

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
    makeNumberedVideo('colours-left-open.webm', {
      seconds: 1, fps: 5, width: 1280, height: 720, sound: false,
      encoding: ['-vf', 'format=yuv420p,setparams=colorspace=unknown', '-c:v', 'libvpx-vp9', '-deadline', 'realtime', '-cpu-used', '8'],
    }),
    // What was trimmed off is still in the file.
    makeCopiedVideo('trimmed-1.5s.mp4', (source) => ['-ss', '1.5', '-i', source]),
    makeCopiedVideo('picture-after-1s.mp4', (source) => ['-i', source, '-itsoffset', '1', '-i', source, '-map', '1:v', '-map', '0:a']),
    makeNumberedVideo('sound-goes-on.mp4', { seconds: 3, encoding: [...h264, '-vf', 'trim=end=1.2'] }),
    makeCopiedVideo('begins-at-10s.mkv', (source) => ['-i', source, '-output_ts_offset', '10']),
    // Without its list of key frames, an MP4 has nothing else.
    makeDamagedVideo('all-key-frames.mp4', h264, (file) => Buffer.from(file.toString('latin1').replace('stss', 'free'), 'latin1')),
    makeNumberedVideo('refreshed-bit-by-bit.mp4', { seconds: 6, encoding: [...h264, '-x264-params', 'intra-refresh=1:keyint=30'] }),
    // As recorders leave them when they crash: in the middle of a piece.
    makeDamagedVideo('broken-off.mp4', [...h264, '-an', '-movflags', 'frag_keyframe+delay_moov+default_base_moof'], (file) => {
      const fragments = [...file.toString('latin1').matchAll(/mdat/g)]
      return file.subarray(0, fragments[2]!.index + 20)
    }),
    // A download that has ended early: the index at its front knows of six seconds.
    makeDamagedVideo('lacks-its-end.mp4', [...h264, '-movflags', '+faststart'], (file) => file.subarray(0, file.length * 0.6)),
    // Zeros where the pictures of the fourth second begin. The next key frame comes half a second into the fifth.
    makeDamagedVideo('damaged.mp4', [...h264, '-g', '135', '-an'], (file) => {
      const pictures = file.indexOf('mdat') + 4
      const at = (share: number) => pictures + Math.round((file.indexOf('moov') - pictures) * share)
      return file.fill(0, at(0.55), at(0.6))
    }),
    // A silent commentary, which the file prefers.
    makeNumberedVideo('two-soundtracks.mkv', {
      seconds: 1, encoding: [...h264, '-map', '0:v', '-map', '1:a', '-map', '1:a', '-filter:a:1', 'volume=0', '-disposition:a:0', '0', '-disposition:a:1', 'default'],
    }),
    // What was cut away is still in these.
    makeDamagedVideo('second-2-cut-out.mp4', h264, (file) => withEdits(file, [[0, 2], [3, 6]])),
    makeDamagedVideo('ends-at-4s.mp4', h264, (file) => withEdits(file, [[0, 4]])),
    // Of the three beeps, the second one is missing with all that lay around it.
    ...['aac', 'libmp3lame', 'libopus', 'libvorbis', 'flac'].map((codec) => makeCopiedVideo(
      `gap-in-${codec}.mkv`, (source) => ['-i', source, '-bsf:a', 'noise=drop=gte(pts*tb\\,0.5)*lt(pts*tb\\,1.7)'], [...h264, '-c:a', codec],
    )),
    // FFmpeg writes MP4 in pieces like this, where it is not told to wait for the first ones.
    makeNumberedVideo('gap-after-first-packet.mp4', {
      seconds: 3, encoding: ['-c:v', 'libx264', '-crf', '16', '-pix_fmt', 'yuv420p', '-c:a', 'aac', '-movflags', 'frag_keyframe+empty_moov'],
    }),
    // Web radio and sound that was copied out of a stream: the header names half the rate.
    makeDamagedVideo('half-rate.aac', ['-vn', '-c:a', 'aac', '-ar', '22050'], asHighEfficiency),
    // In a codec that no browser knows, as others are for some.
    makeNumberedVideo('foreign-1s.mp4', { seconds: 1, encoding: ['-c:v', 'mpeg4', '-c:a', 'aac'] }),
    makeNumberedVideo('foreign-silent-1s.mp4', { seconds: 1, sound: false, encoding: ['-c:v', 'mpeg4'] }),
    // A still screen: a frame every two seconds.
    makeNumberedVideo('still-8s.mp4', { seconds: 8, fps: 0.5, sound: false }),
  ])
}
