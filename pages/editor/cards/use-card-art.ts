import { useEffect, useState } from 'react'
import { loadCardFont } from '../../cards/card-font'
import { loadCardLogo } from '../../cards/card-logo'

export interface CardArt {
  /** Null without one, and for one that cannot be read. */
  readonly logo: ImageBitmap | null
}

/** What a card is drawn with; null until all of it is there. */
export function useCardArt(logoDataUrl: string): CardArt | null {
  const [loaded, setLoaded] = useState<{ logoDataUrl: string; art: CardArt } | null>(null)
  useEffect(() => {
    let current = true
    let logo: ImageBitmap | null = null
    void Promise.all([loadCardLogo(logoDataUrl), loadCardFont()]).then(([decoded]) => {
      logo = decoded
      if (current) setLoaded({ logoDataUrl, art: { logo } })
      else logo?.close()
    })
    return () => {
      current = false
      logo?.close()
    }
  }, [logoDataUrl])
  return loaded?.logoDataUrl === logoDataUrl ? loaded.art : null
}
