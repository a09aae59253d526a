import { useEffect, useState, type ComponentProps } from 'react'
import { resolveImageSource } from '../../render/assets/asset-sources'

/** A picture that an extension brings; empty until it has been read, and when it can't be. */
export function ContributedPicture({ source, ...rest }: { source: string } & Omit<ComponentProps<'img'>, 'src' | 'alt'>) {
  const [url, setUrl] = useState<string>()
  useEffect(() => {
    let isCurrent = true
    void resolveImageSource(source).then((resolved) => isCurrent && setUrl(resolved))
    return () => {
      isCurrent = false
    }
  }, [source])
  return <img src={url} alt="" draggable={false} {...rest} />
}
