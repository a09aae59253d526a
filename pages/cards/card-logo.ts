/** Null for none and for one that cannot be read: the card is drawn without it. For pages and workers. */
export async function loadCardLogo(logoDataUrl: string): Promise<ImageBitmap | null> {
  if (!logoDataUrl) return null
  try {
    const answer = await fetch(logoDataUrl)
    return await createImageBitmap(await answer.blob())
  } catch {
    return null
  }
}
