/*
 * Checks the names that touched elements get in the log. Each row is a piece of HTML and its
 * expected name; the element marked `x` is handed over, often a child of the one that gives the
 * name.
 */
import { afterEach, expect, test } from 'vitest'
import { describeUiElement } from './describe-ui-element'

afterEach(() => document.body.replaceChildren())

/**
 * Longer than the limit of 40, to show where names are cut. The field's label is cut, while a
 * button's `aria-label` is kept whole.
 */
const long = 'A name that goes on and on, far beyond forty letters'

/** `x` marks what the user touched. */
test.each([
  ['<div role="slider" aria-label="Padding"><b x></b></div>', 'slider "Padding"'],
  ['<div role="slider" x></div>', 'slider "?"'],
  ['<div data-timeline-item data-item-kind="zoom"><button x>Delete</button></div>', 'timeline zoom'],
  ['<input placeholder="Type a name" x>', 'input "Type a name"'],
  [`<textarea name="note" aria-label="${long}" x></textarea>`, `textarea "${long.slice(0, 40)}"`],
  ['<p contenteditable><i x>word</i></p>', 'p'],
  [`<button aria-label="${long}"><svg x></svg></button>`, `button "${long}"`],
  [`<button x>  Save \n  all </button>`, 'button "Save all"'],
  ['<button><i x></i></button>', 'button'],
  ['<span role="menuitem" x>Open</span>', 'menuitem "Open"'],
  ['<section aria-label="Projects"><p x></p></section>', 'section "Projects"'],
  ['<canvas x></canvas>', 'preview'],
  ['<article x></article>', 'article'],
])('%s is called %s', (html, name) => {
  document.body.innerHTML = html
  expect(describeUiElement(document.querySelector('[x]'))).toBe(name)
})

test('without an element it is the page', () => {
  expect(describeUiElement(null)).toBe('page')
})
