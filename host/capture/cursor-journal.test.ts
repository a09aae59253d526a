import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import type { FileHandle } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { CursorTelemetrySample } from '../../pages/model/cursor'
import { CursorJournal } from './cursor-journal'

const disk = vi.hoisted(() => ({ bytes: Infinity }))
vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof import('node:fs/promises')>()
  /** Takes what still has room, and fails only when nothing has, as file systems do. */
  const open = async (path: string, flags: string) => {
    const file = await real.open(path, flags)
    const write = file.write.bind(file) as (bytes: Buffer, offset: number, length: number, position: number) => ReturnType<FileHandle['write']>
    file.write = (async (bytes: Buffer, offset: number, length: number, position: number) => {
      const room = Math.min(length, disk.bytes - position)
      if (room <= 0) throw Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' })
      return write(bytes, offset, room, position)
    }) as never
    return file
  }
  return { ...real, open }
})

test('a disk that fills up, and has room again later, never holds half a list', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tavrix-journal-'))
  const path = join(folder, 'take.mp4.cursor.json')
  const samples = (from: number, count = 10) =>
    Array.from({ length: count }, (_, index) => ({ timeMs: (from + index) * 33, cx: 0.5, cy: 0.5, interactionType: 'move' }) as CursorTelemetrySample)
  const stored = () => (JSON.parse(readFileSync(path, 'utf8')) as { samples: CursorTelemetrySample[] }).samples.length
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  try {
    for (const room of [0, 20, 1500, 1601, 2000]) {
      rmSync(path, { force: true })
      disk.bytes = Infinity
      const journal = new CursorJournal(path)
      const write = async (from: number) => {
        journal.add(samples(from))
        await (journal as unknown as { writing: Promise<void> }).writing
      }
      if (room > 1000) {
        await write(0)
        expect(stored()).toBe(10)
      }
      disk.bytes = room
      await write(10)
      expect(readFileSync(path, 'utf8') && stored()).toBe(room > 1000 ? 10 : '')
      disk.bytes = Infinity
      await write(20)
      await journal.close()
      expect(stored()).toBe(room > 1000 ? 30 : 20)
    }
  } finally {
    disk.bytes = Infinity
    rmSync(folder, { recursive: true, force: true })
  }
})
