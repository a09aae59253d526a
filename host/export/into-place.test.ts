/*
 * Stalls a slow disk in the middle of a film's delivery, checks that waiting for deliveries still
 * ends, then lets the disk go on and checks that the film arrives.
 */
import { userDataDir } from '../../testing/own-user-data'
import { existsSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { eventually } from '../../testing/eventually'
import { mountSlowFolder } from '../../testing/small-disk'
import { moveIntoPlace, onItsWay, whenArrived } from './into-place'

test('the application can end although the disk to which a film is on its way says nothing any more', async ({ skip }) => {
  const folder = join(userDataDir, 'share')
  const share = await mountSlowFolder(folder, 1_000_000)
  if (!share) return skip()
  const [film, target] = [join(userDataDir, 'film.mp4'), join(folder, 'film.mp4')]
  writeFileSync(film, Buffer.alloc(3_000_000))
  const delivery = onItsWay(moveIntoPlace(film, target), target)
  // An entry in the folder shows that the delivery has begun, so the hold comes midway.
  await eventually(() => expect(readdirSync(folder)).toHaveLength(1))
  share.hold()
  const wait = setTimeout
  // Waits shrink fiftyfold, 5000 ms to 100; `wait` keeps the real timer, as the stub would
  // otherwise call itself.
  vi.stubGlobal('setTimeout', (run: () => void, ms: number, ...given: []) => wait(run, ms / 50, ...given))
  onTestFinished(() => void vi.unstubAllGlobals())
  // Must resolve while the share is still held.
  await whenArrived()
  vi.unstubAllGlobals()

  share.letGo()
  await delivery
  expect(existsSync(target)).toBe(true)
})
