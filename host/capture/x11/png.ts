/*
 * Turns raw pixels into a PNG data URL: rows are reordered to red, green, blue, deflated, and
 * wrapped in chunks whose checksums come from a table built once at load.
 */
import { deflateSync } from 'node:zlib'

const crcTable = Int32Array.from({ length: 256 }, (_, byte) => {
  let value = byte
  for (let bit = 0; bit < 8; bit++) value = value & 1 ? (value >>> 1) ^ 0xedb88320 : value >>> 1
  return value
})

function chunk(type: string, content: Buffer): Buffer {
  const bytes = Buffer.concat([Buffer.alloc(4), Buffer.from(type, 'latin1'), content, Buffer.alloc(4)])
  bytes.writeUInt32BE(content.length, 0)
  let crc = -1
  // The checksum covers type and content but not the length, hence the start at 4.
  for (let index = 4; index < bytes.length - 4; index++) crc = crcTable[(crc ^ bytes[index]) & 0xff] ^ (crc >>> 8)
  bytes.writeInt32BE(~crc, bytes.length - 4)
  return bytes
}

/** From the X server's pixels, which are stored blue, green, red, alpha. Without alpha the picture is opaque. */
export function pngDataUrl(pixels: Buffer, width: number, height: number, hasAlpha: boolean): string {
  const channels = hasAlpha ? 4 : 3
  // One extra byte per row holds its filter: 2 × 3 opaque pixels need (2 × 3 + 1) × 3 = 21 bytes.
  const rows = Buffer.alloc((width * channels + 1) * height)
  for (let y = 0, from = 0, to = 0; y < height; y++) {
    rows[to++] = 0
    // The source advances four bytes per pixel even when alpha is dropped, and its rows must have
    // no padding.
    for (let x = 0; x < width; x++, from += 4) {
      rows[to++] = pixels[from + 2]
      rows[to++] = pixels[from + 1]
      rows[to++] = pixels[from]
      if (hasAlpha) rows[to++] = pixels[from + 3]
    }
  }
  const header = Buffer.alloc(13)
  header.writeUInt32BE(width, 0)
  header.writeUInt32BE(height, 4)
  // Eight bits per channel; colour type 6 has alpha, 2 has not.
  header.set([8, hasAlpha ? 6 : 2, 0, 0, 0], 8)
  const png = Buffer.concat([
    Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]),
    chunk('IHDR', header), chunk('IDAT', deflateSync(rows, { level: 3 })), chunk('IEND', Buffer.alloc(0)),
  ])
  return `data:image/png;base64,${png.toString('base64')}`
}
