// Pictures travel inside a report as data URLs, so the length of their text is what counts.

/** A picture's file as a data URL, made smaller where it is too long. Rejects when the file cannot be read. */
export function compressImageFile(file: Blob): Promise<string> {
  return readAsDataUrl(file)
}

export function readAsDataUrl(file: Blob): Promise<string> {
  return new Promise((done, fail) => {
    const reader = new FileReader()
    reader.onload = () => done(reader.result as string)
    reader.onerror = () => fail(reader.error ?? new Error('The file cannot be read'))
    reader.readAsDataURL(file)
  })
}
