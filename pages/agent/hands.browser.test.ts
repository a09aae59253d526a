/*
 * Puts small pieces of HTML into the body and checks what the agent's hands answer about them. The
 * results rest on real layout: sizes, hit tests, scroll positions and computed styles. References
 * exist only once a snapshot has written them into the elements, so a test that locates by
 * reference takes one first.
 */
import { afterEach, expect, test } from 'vitest'
import hands from './hands'

// Empties the body alone; what is appended beside it, as the cursor is, stays.
afterEach(() => document.body.replaceChildren())

const show = (html: string) => { document.body.innerHTML = html }
/**
 * The snapshot leaves its references in the page, so the one returned here can go straight to
 * locate. Undefined when no control has the label.
 */
const refOf = async (label: string) => (await hands.snapshot()).elements.find((element) => element.label === label)?.ref

test('a snapshot lists what a person can use, with its name, value and state', async () => {
  document.title = 'Page'
  // Hidden, Faded and Dot fall out by visibility, by an ancestor's opacity and by a size under 2
  // px, and use up no number. Below stays in, since being seen doesn't depend on where the page is
  // scrolled.
  show(`
    <h2>Look  of
      the video</h2>
    <button style="visibility:hidden">Hidden</button><div style="opacity:0"><button>Faded</button></div>
    <a href="#" style="display:block;width:1px;height:1px;overflow:hidden">Dot</a>
    <label for="name">Name</label><input id="name" value="My film"><input type="password" aria-label="Key" value="secret">
    <span id="padding">Padding</span><div role="slider" aria-labelledby="padding" aria-valuenow="40" tabindex="0" style="width:20px;height:20px"></div>
    <button role="combobox" aria-label="Format">MP4</button>
    <button role="switch" aria-checked="true" disabled>Sound</button>
    <button style="position:absolute;top:9999px">Below</button>`)
  // toEqual takes an undefined property for a missing one, so the password's value passes as
  // absent.
  expect(await hands.snapshot()).toEqual({
    title: 'Page',
    headings: ['Look of the video'],
    elements: [
      { ref: 'e1', role: 'input:text', label: 'Name', value: 'My film' },
      { ref: 'e2', role: 'input:password', label: 'Key' },
      { ref: 'e3', role: 'slider', label: 'Padding', value: '40' },
      { ref: 'e4', role: 'combobox', label: 'Format', value: 'MP4' },
      { ref: 'e5', role: 'switch', label: 'Sound', on: true, disabled: true },
      { ref: 'e6', role: 'button', label: 'Below', offscreen: true },
    ],
  })
})

// Both buttons begin with "export" and the longer one stands first, so only the search for exact
// words gives the first case its answer. Text and reference are compared as plain strings and
// never become part of a selector, so the code-like ones simply match nothing.
test.each([
  { title: 'the exact words before longer ones', query: { text: ' EXPORT ' }, label: 'Export' },
  { title: 'a part of the words', query: { text: 'settings' }, label: 'Export settings' },
  { title: 'words that only look like code', query: { text: '"] , button' }, label: null },
  { title: 'a reference that only looks like code', query: { ref: 'e1"], [x="' }, label: null },
  { title: 'nothing at all', query: {}, label: null },
])('a control is found by $title', async ({ query, label }) => {
  // The toolbar comes first, can take the focus and is called exactly "Export", but it holds
  // controls and so is passed over as a group.
  show('<div role="toolbar" aria-label="Export" tabindex="0"><button>Export settings</button><button>Export</button></div>')
  // Puts real references into the page, so that the odd one fails by comparison and not for want
  // of any.
  await hands.snapshot()
  // A null label makes the whole expectation null.
  expect(await hands.locate(query)).toEqual(label && expect.objectContaining({ label, tag: 'button' }))
})

test('a control that is scrolled away is brought into view, in its panel too', async () => {
  // The button lies 3000 px down in a panel of 100 px, so the first hit test misses it and locate
  // scrolls.
  show(`<div style="height:100px;overflow:auto"><div style="height:3000px"></div><button>Last</button></div>`)
  const target = await hands.locate({ ref: await refOf('Last') })
  expect(target).toMatchObject({ label: 'Last', tag: 'button', coveredBy: null })
  // Asks the browser itself whether the returned point hits the button.
  expect(document.elementFromPoint(target!.x, target!.y)?.textContent).toBe('Last')
})

const over = 'position:fixed;inset:0'
// A hit inside the dialog leads up to it by closest. The veil has no named ancestor, so the open
// dialog is named in its place; without one, the veil's own tag is left. Under the menu the hit is
// the root element, which contains the button, so again the open layer is named.
test.each([
  ['by a dialog', `<div role="dialog" aria-label="Shortcuts" style="${over}"><p>Keys</p></div>`, 'dialog "Shortcuts"'],
  ['by the veil around a dialog', `<div style="${over}"></div><div role="dialog" aria-label="Shortcuts">Keys</div>`, 'dialog "Shortcuts"'],
  ['by something without a name', `<div style="${over}"></div>`, 'div'],
  ['while a menu keeps all clicks to itself', '<style>body{pointer-events:none}</style><div role="menu" aria-label="More" style="pointer-events:auto">Quit</div>', 'menu "More"'],
])('a control covered %s is not taken for free', async (_how, html, cover) => {
  show(`<button>Save</button>${html}`)
  expect(await hands.locate({ text: 'Save' })).toMatchObject({ label: 'Save', coveredBy: cover })
})

// A hit on the drawing counts as one on the button that contains it.
test.each([
  ['its own picture', '<button aria-label="Play"><svg width="20" height="20"><rect width="20" height="20"/></svg></button>'],
  ['its label', '<label style="position:relative">Play<input type="checkbox" style="position:absolute;inset:0;pointer-events:none"></label>'],
])('%s does not cover a control', async (_what, html) => {
  show(html)
  expect(await hands.locate({ text: 'Play' })).toMatchObject({ coveredBy: null })
})

test('the innermost panel with more to show scrolls, and tells how far', () => {
  show(`<div id="panel" style="height:100px;overflow:auto"><div style="height:60px;overflow:auto"><b>Short</b></div><p style="height:200px"></p></div>`)
  const panel = document.getElementById('panel')!
  const rest = panel.scrollHeight - panel.clientHeight
  // The inner box may scroll by its style but has nothing more to show, so the climb from the word
  // goes on to the panel.
  expect(hands.scroll({ text: 'short' }, 50)).toBe(50)
  // 50 px are used up already, and the browser stops at the end.
  expect(hands.scroll({ x: 20, y: 20 }, 9999)).toBe(rest - 50)
  // A panel at its end still counts as scrollable: the answer is 0 and the page around it doesn't
  // move.
  expect(hands.scroll({ x: 20, y: 20 }, 10)).toBe(0)
  // Null says that no start was found, unlike 0.
  expect(hands.scroll({ text: 'not there' }, 10)).toBeNull()
})

test('the cursor belongs neither to the controls nor to the text of the page, and takes no click', async () => {
  show('<button style="position:fixed;left:0;top:0;width:100px;height:100px">Here</button>')
  hands.showCursor(50, 50, 'click')
  expect(document.getElementById('wl-agent-cursor')!.textContent!.trim()).toBe('Agent · click')
  expect(hands.showsText('agent')).toBe(false)
  expect((await hands.snapshot()).elements).toHaveLength(1)
  // The button's middle is where the arrow's tip now stands.
  expect(await hands.locate({ text: 'here' })).toMatchObject({ x: 50, y: 50, coveredBy: null })
})
