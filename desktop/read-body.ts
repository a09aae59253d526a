/** What a server answers; null when that is more than it may be, as it could go on for ever. */
export async function readBody({ body }: Response, mostBytes: number): Promise<Buffer | null> {
  const parts: Uint8Array[] = []
  let size = 0
  for await (const part of body ?? []) {
    size += part.length
    // Leaving the loop ends the connection.
    if (size > mostBytes) return null
    parts.push(part)
  }
  return Buffer.concat(parts)
}
