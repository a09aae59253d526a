/*
 * Lets the user choose, replace or remove the logo, which the parent holds as a data URL. A chosen
 * file passes the chooser's size limit and then `refuseLogo` before its content reaches
 * `onChange`; removing the logo hands over an empty string. Each new data URL is examined in the
 * background, and the hint below the buttons becomes a warning when the logo turns out solid.
 */
import { ImageIcon, UploadSimpleIcon, XIcon } from '@phosphor-icons/react'
import { useEffect, useState } from 'react'
import { Button } from '../../shell/ui/button'
import { detectSolidLogoBackground } from './logo-colours'
import { useFileChooser } from './studio-fields'

const logoTypes = ['image/png', 'image/jpeg', 'image/webp']

/**
 * The answer is the end of a sentence: the chooser puts the file's name in front of it.
 */
async function refuseLogo(file: File): Promise<string | null> {
  if (!logoTypes.includes(file.type)) return 'is not a PNG, JPEG or WebP picture. Choose one of these.'
  // A fitting type doesn't prove that the content can be decoded, so it is tried once. The bitmap
  // is closed because only the success counts.
  const picture = await createImageBitmap(file).catch(() => null)
  picture?.close()
  return picture ? null : "can't be read as a picture. Choose another file."
}

export interface LogoPickerProps {
  logoDataUrl: string
  onChange: (logoDataUrl: string) => void
}

/** The logo that both cards show. */
export function LogoPicker({ logoDataUrl, onChange }: LogoPickerProps) {
  const isSolid = useSolidBackground(logoDataUrl)
  const chooser = useFileChooser({
    accept: logoTypes.join(),
    largestMb: 2,
    refuse: refuseLogo,
    onRead: onChange,
  })
  return (
    <>
      <div className="flex items-center gap-2">
        {logoDataUrl ? (
          <img src={logoDataUrl} alt="Logo" className="size-12 rounded-lg border bg-white object-contain p-1" />
        ) : (
          <span className="grid size-12 place-items-center rounded-lg bg-muted text-faint-foreground"><ImageIcon size={20} /></span>
        )}
        <Button variant="outline" onClick={chooser.open}>
          <UploadSimpleIcon size={15} />
          {logoDataUrl ? 'Replace' : 'Upload PNG'}
        </Button>
        {logoDataUrl && (
          <Button variant="ghost" size="icon" aria-label="Remove logo" onClick={() => onChange('')}>
            <XIcon size={15} />
          </Button>
        )}
      </div>
      {chooser.field}
      <p data-warning={isSolid} className="text-xs leading-relaxed text-muted-foreground data-[warning=true]:text-warning">
        {isSolid ? (
          <>⚠ This logo has a solid background. Upload a <strong>transparent PNG</strong> — or set Logo Container to “None” — to avoid a hard box edge against the card.</>
        ) : (
          'Use a transparent PNG (no background) — a logo with its own white/solid box shows a hard edge against the card.'
        )}
      </p>
    </>
  )
}

function useSolidBackground(logoDataUrl: string): boolean {
  // Keeps which logo was found solid, not just that one was, so the finding can't pass to the next
  // logo.
  const [solidLogo, setSolidLogo] = useState<string | null>(null)
  useEffect(() => {
    let current = true
    // An answer that arrives after the logo has changed is dropped.
    void detectSolidLogoBackground(logoDataUrl).then((isSolid) => current && setSolidLogo(isSolid ? logoDataUrl : null))
    return () => {
      current = false
    }
  }, [logoDataUrl])
  return logoDataUrl !== '' && solidLogo === logoDataUrl
}
