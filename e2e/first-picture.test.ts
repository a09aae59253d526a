/*
 * Follows the colour of one point of the screen, under a running compositor, from before a window
 * is shown until its page is drawn. Anything that shines through in between would turn up in the
 * list.
 */
import { spawn, type ChildProcess } from 'node:child_process'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { TestScreen, waitFor } from './support/screen'
import { startTestDesktop, type TestDesktop } from './support/test-desktop'

let screen: TestScreen
let compositor: ChildProcess
let desk: TestDesktop

beforeAll(async () => {
  screen = await TestScreen.open()
  compositor = spawn('xcompmgr', [], { env: screen.environment, stdio: 'ignore' })
  await waitFor('the compositor', () => screen.tell('xwininfo', '-name', 'xcompmgr'))
  desk = await startTestDesktop(screen)
})
afterAll(async () => {
  await desk?.stop()
  compositor?.kill()
  await screen?.close()
})

test('under a compositor a window shows its background, and nothing through it, until its page is there', async () => {
  const window = await desk.open({ background: '#0f1116' })
  // As long as the engine has no pictures to count.
  await desk.run(window, 'void (requestAnimationFrame = () => 0)')
  const watch = await screen.watchPoint(400, 300)
  window.show()
  await waitFor('the page', () => watch.colours.at(-1) === '#204060')
  // The first colour was there before the window and is cut off. The rest has to be the background
  // and then the page, with nothing between.
  expect((await watch.stop()).slice(1)).toEqual(['#0f1116', '#204060'])
})
