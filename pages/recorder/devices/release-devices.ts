/** Camera and microphone are free again, and their lights go out. */
export const releaseDevices = (stream: MediaStream) => stream.getTracks().forEach((track) => track.stop())
