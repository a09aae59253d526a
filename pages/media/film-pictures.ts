import { resolveLocalMediaUrl } from './media-address'

/** Whether the page can show a film's pictures. Telephones film in ways that it can't: then it plays the sound alone, or nothing. */
export async function canShowPictures(path: string): Promise<boolean> {
  const video = Object.assign(document.createElement('video'), { crossOrigin: 'anonymous', muted: true, preload: 'auto' })
  video.src = await resolveLocalMediaUrl(path)
  const isShown = await new Promise<boolean>((know) => {
    video.onloadeddata = () => know(video.videoWidth > 0)
    video.onerror = () => know(false)
  })
  video.removeAttribute('src')
  video.load()
  return isShown
}
