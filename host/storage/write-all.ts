import type { FileHandle } from 'node:fs/promises'

/** A disk that fills up takes a part of what it is given, without an error. */
export async function writeAll(file: FileHandle, bytes: Uint8Array, position: number): Promise<void> {
  for (let written = 0; written < bytes.byteLength;) {
    const { bytesWritten } = await file.write(bytes, written, bytes.byteLength - written, position + written)
    if (bytesWritten === 0) throw new Error('No space left on device')
    written += bytesWritten
  }
}
