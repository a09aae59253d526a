/** The file as a data URL. Rejects when it cannot be read. */
export function readAsDataUrl(file: Blob): Promise<string> {
  return new Promise((done, fail) => {
    const reader = new FileReader()
    // A file whose text would be longer than texts can be comes out empty.
    reader.onload = () => (reader.result ? done(reader.result as string) : fail(new Error('The file is too large')))
    reader.onerror = () => fail(reader.error ?? new Error('The file cannot be read'))
    reader.readAsDataURL(file)
  })
}
