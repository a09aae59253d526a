import { toast } from 'sonner'
import { canShowPictures } from '../../media/film-pictures'

/** Whether a film that the user has chosen can be shown over or behind the recording. If not, they hear it. */
export async function isShownFilm(path: string): Promise<boolean> {
  const isShown = await canShowPictures(path)
  if (!isShown) toast.error("This video can't be shown", { description: 'Convert it to an MP4 with H.264 first. Telephones often film in another format.' })
  return isShown
}
