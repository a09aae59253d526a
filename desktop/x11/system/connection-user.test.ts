import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import { createServer, type AddressInfo, type Socket } from 'node:net'
import { networkInterfaces } from 'node:os'
import { afterEach, expect, test, vi } from 'vitest'
import { isOwnConnection, userAtOtherEnd } from './connection-user'

vi.mock('node:fs/promises', async (original) => {
  const files = await original<typeof import('node:fs/promises')>()
  return { ...files, readFile: vi.fn(files.readFile) }
})

const servers: ReturnType<typeof createServer>[] = []
afterEach(() => {
  for (const server of servers.splice(0)) server.close()
})

/** A program connects, as this user or another, and stays unless it is to leave at once. */
async function connected({ host = '127.0.0.1', listenOn = host, uid, leaves = false }: { host?: string; listenOn?: string; uid?: number; leaves?: boolean }) {
  const server = createServer({ pauseOnConnect: true }).listen(0, listenOn)
  servers.push(server)
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const script = `const s = require('net').connect(${port}, '${host}', () => { ${leaves ? 's.write("act"); s.destroy()' : ''} }); s.on('error', () => {})`
  const client = spawn(process.execPath, ['-e', script], { cwd: '/', uid, stdio: 'ignore' })
  const exited = once(client, 'exit')
  const [socket] = await once(server, 'connection') as [Socket]
  if (leaves) await exited
  const answer = await isOwnConnection(socket)
  client.kill()
  socket.destroy()
  await exited
  return answer
}

const hasNewAddresses = Object.values(networkInterfaces()).flat().some((place) => place?.address === '::1')

test.each([
  { title: 'an old-style address', own: true },
  { title: 'a program that has left meanwhile, whose end the kernel lists as root\'s', leaves: true, own: false },
  ...hasNewAddresses ? [
    { title: 'an old-style address at a server for both kinds', listenOn: '::', own: true },
    { title: 'a new-style address', host: '::1', own: true },
  ] : [],
])('this user\'s programs are known by their connection: $title', async ({ own, ...program }) => {
  expect(await connected(program)).toBe(own)
})

test.runIf(process.getuid?.() === 0)('another user\'s program is refused', async () => {
  expect(await connected({ uid: 65534 })).toBe(false)
})

const ends = { remoteAddress: '127.0.0.1', remotePort: 50000, localAddress: '127.0.0.1', localPort: 7338 }

test('a list that cannot be read just now lets nobody in; where there is none, everybody passes', async () => {
  const failWith = (code: string) => vi.mocked(readFile).mockRejectedValueOnce(Object.assign(new Error(code), { code })).mockRejectedValueOnce(Object.assign(new Error(code), { code }))
  failWith('EMFILE')
  await expect(isOwnConnection(ends)).rejects.toThrow('EMFILE')
  failWith('ENOENT')
  expect(await isOwnConnection(ends)).toBe(true)
})

test('the other end is found among connections that share a port with it', () => {
  const line = (local: string, remote: string, user: number, inode: number) =>
    `  7: ${local} ${remote} 01 00000000:00000000 00:00000000 00000000  ${user}        0 ${inode} 1 0000 20 4 30 10 -1`
  const table = [
    line('0100007F:1CAA', '0100007F:C350', 1000, 5),
    line('0200007F:C350', '0100007F:1CAA', 1001, 6),
    line('0100007F:C350', '0100007F:1CAB', 1002, 7),
    line('0100007F:C350', '0100007F:1CAA', 1003, 8),
  ].join('\n')
  expect(userAtOtherEnd(table, ends)).toBe(1003)
  expect(userAtOtherEnd(table, { ...ends, remotePort: 50001 })).toBeNull()
})
