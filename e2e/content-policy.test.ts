/*
 * Tries out in one page what its content policy should refuse and what it should let through, then
 * compares two accounts of it: which code left a trace in the page, and which refusals the
 * application noted. Nothing has to load from the web for this, because only the refusals count.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { TestApplication } from './support/application'
import { TestScreen } from './support/screen'

let screen: TestScreen
let application: TestApplication

beforeAll(async () => {
  screen = await TestScreen.open()
  application = await TestApplication.start({ screen })
})
afterAll(async () => {
  await application?.stop()
  await screen?.close()
})

test('pages run no code from elsewhere, but show what the web has and run what extensions bring', async () => {
  const home = await application.page('home')
  const ran = await home.evaluate(async () => {
    // Settles on failure as well as on success, so a refused element cannot hang the test.
    const add = (tag: string, attributes: Record<string, string>) => new Promise<void>((settled) => {
      const element = Object.assign(document.createElement(tag), attributes)
      element.onload = element.onerror = () => settled()
      document.head.append(element)
      // An inline script fires no load event, so it is settled by hand.
      if (attributes.textContent) settled()
    })
    const code = (text: string) => URL.createObjectURL(new Blob([text], { type: 'text/javascript' }))
    // Names under .invalid never resolve, so these requests fail even where the policy allows
    // them.
    const elsewhere = 'https://elsewhere.invalid'
    await add('script', { src: `${elsewhere}/code.js` })
    await add('script', { textContent: 'globalThis.inline = true' })
    setTimeout('globalThis.fromText = true')

    await add('link', { rel: 'stylesheet', href: `${elsewhere}/css2?family=Inter` })
    await new FontFace('Elsewhere', `url(${elsewhere}/font.woff2)`).load().catch(() => {})
    for (const tag of ['img', 'video']) await add(tag, { src: `${elsewhere}/media` })
    await fetch(`${elsewhere}/film.mp4`).catch(() => {})
    // Not caught, unlike the requests above: a refusal rejects here and fails the test.
    await WebAssembly.compile(Uint8Array.of(0, 97, 115, 109, 1, 0, 0, 0))
    await add('script', { type: 'module', src: code('globalThis.extension = "ran"') })
    const worker = new Worker(code('postMessage("worker")'))
    const said = await new Promise((settled) => { worker.onmessage = ({ data }) => settled(data) })
    return { said, ...Object.fromEntries(['extension', 'inline', 'fromText'].map((name) => [name, name in globalThis])) }
  })
  expect(ran).toEqual({ said: 'worker', extension: true, inline: false, fromText: false })
  // The list must match exactly and in order, so a refused stylesheet, font, image, video or fetch
  // would show up as an extra entry.
  expect(application.blocked.splice(0)).toEqual([
    expect.stringContaining('elsewhere.invalid/code.js'), expect.stringContaining('inline script'), expect.stringContaining("'unsafe-eval'"),
  ])
})
