/*
 * Reads the parent of each process from /proc, keeps the processes whose chain of parents leads to
 * the root, or just the root when alone, and adds up their Pss.
 */
import { readdirSync, readFileSync } from 'node:fs'

/** Megabytes that a process and everything it has started hold, shared memory counted once. */
export function heldMegabytes(root: number, { alone = false } = {}): number {
  const parents = new Map(readdirSync('/proc').filter((name) => /^\d+$/.test(name)).flatMap((id) => {
    try {
      // The process name may hold spaces, so the fields are counted from behind its closing
      // bracket: 0 is the state, 1 the parent.
      return [[Number(id), Number(readFileSync(`/proc/${id}/stat`, 'utf8').split(') ')[1]!.split(' ')[1])] as const]
    } catch {
      return []
    }
  }))
  const isOurs = (id: number | undefined): boolean => id !== undefined && id > 1 && (id === root || (!alone && isOurs(parents.get(id))))
  const kilobytes = [...parents.keys()].filter(isOurs).map((id) => {
    try {
      return Number(/^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${id}/smaps_rollup`, 'utf8'))?.[1] ?? 0)
    } catch {
      return 0
    }
  })
  return Math.round(kilobytes.reduce((sum, value) => sum + value, 0) / 1024)
}
