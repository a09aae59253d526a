import { readFile } from 'node:fs/promises'
import type { Socket } from 'node:net'

type Ends = Pick<Socket, 'remoteAddress' | 'remotePort' | 'localAddress' | 'localPort'>

/** The kernel lists each end of a connection as its own line, with the user who holds it. */
const TABLES = ['/proc/net/tcp', '/proc/net/tcp6']

/**
 * Whether the program at the other end of a loopback connection belongs to this user or to root. Where the system has no
 * such list nobody can tell, and everybody passes.
 */
export async function isOwnConnection(ends: Ends): Promise<boolean> {
  const tables = await Promise.all(TABLES.map((path) => readFile(path, 'utf8').catch((error: NodeJS.ErrnoException) => {
    // Any other failure, as with too many files open, is no answer: it must not let strangers in.
    if (error.code !== 'ENOENT') throw error
    return null
  })))
  if (tables.every((table) => table === null)) return true
  const user = userAtOtherEnd(tables.join('\n'), ends)
  return user === 0 || (user !== null && user === process.getuid?.())
}

/** Null when nobody holds that end any more: the kernel then names root, whoever has closed it. */
export function userAtOtherEnd(table: string, { remoteAddress, remotePort, localAddress, localPort }: Ends): number | null {
  const theirs = asListed(remoteAddress, remotePort)
  const ours = asListed(localAddress, localPort)
  for (const line of table.split('\n')) {
    const [, local, remote, , , , , user, , inode] = line.trim().split(/\s+/)
    if (theirs.includes(local) && ours.includes(remote)) return inode === '0' ? null : Number(user)
  }
  return null
}

/** Bytes in the processor's order, in fours. An old-style address also stands in the newer list, behind a prefix. */
function asListed(address = '', port = 0): string[] {
  const hex = (value: number, digits: number) => value.toString(16).toUpperCase().padStart(digits, '0')
  const place = `:${hex(port, 4)}`
  if (address === '::1') return [`${'0'.repeat(24)}01000000${place}`]
  const bytes = address.replace(/^::ffff:/, '').split('.').map((byte) => hex(Number(byte), 2)).reverse().join('')
  return [`${bytes}${place}`, `0000000000000000FFFF0000${bytes}${place}`]
}
