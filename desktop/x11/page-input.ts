/*
 * Turns pointer moves, clicks, keys and text into the engine's `Input.*` commands, sent through
 * the `call` it is given. Each command is awaited before the next, so the page gets them in order,
 * and one that fails rejects the method and leaves the rest unsent. Only clicks run inside
 * `press`; keys and text go out directly.
 */
import type { KeyModifier, Point, WindowInput } from '../desktop'

type Call = (method: string, values: Record<string, unknown>) => Promise<unknown>

const MODIFIERS: Record<KeyModifier, number> = { alt: 1, control: 2, meta: 4, shift: 8 }

/** The numbers that pages still ask for, and what a key types. */
const KEYS: Record<string, { number: number; text?: string }> = {
  Backspace: { number: 8 }, Tab: { number: 9 }, Enter: { number: 13, text: '\r' }, Escape: { number: 27 }, ' ': { number: 32, text: ' ' },
  PageUp: { number: 33 }, PageDown: { number: 34 }, End: { number: 35 }, Home: { number: 36 },
  ArrowLeft: { number: 37 }, ArrowUp: { number: 38 }, ArrowRight: { number: 39 }, ArrowDown: { number: 40 },
  Insert: { number: 45 }, Delete: { number: 46 },
  ...Object.fromEntries(Array.from({ length: 12 }, (_, place) => [`F${place + 1}`, { number: 112 + place }])),
}

/** The engine's own way to give a page events that it cannot tell from a user's. */
export class PageInput implements WindowInput {
  /** `press` surrounds what the engine takes for a wish to have this window in front. */
  constructor(private readonly call: Call, private readonly press: (action: () => Promise<void>) => Promise<void>) {}

  async movePointer(at: Point): Promise<void> {
    await this.mouse('mouseMoved', at)
  }

  async click(at: Point, { button = 'left', times = 1 }: { button?: 'left' | 'right'; times?: number } = {}): Promise<void> {
    await this.movePointer(at)
    await this.press(async () => {
      // A double click is two full presses counted 1 and 2, not one press with a count of 2.
      for (let clickCount = 1; clickCount <= times; clickCount++) {
        await this.mouse('mousePressed', at, { button, buttons: button === 'left' ? 1 : 2, clickCount })
        await this.mouse('mouseReleased', at, { button, clickCount })
      }
    })
  }

  async pressKey(key: string, modifiers: KeyModifier[] = []): Promise<void> {
    const known = keyOf(key)
    if (!known) throw new Error(`No keyboard has the key "${key}"`)
    // With alt, control or meta a key is a command and must type nothing: control+a carries no
    // text, while shift+A still types the "A" it was given. Shift does not change the text itself,
    // so the caller passes the capital.
    const isCommand = modifiers.some((modifier) => modifier !== 'shift')
    const text = isCommand ? undefined : known.text
    const values = {
      key, code: known.code, windowsVirtualKeyCode: known.number, modifiers: modifiers.reduce((sum, name) => sum | MODIFIERS[name], 0),
    }
    await this.call('Input.dispatchKeyEvent', { type: text ? 'keyDown' : 'rawKeyDown', ...values, ...(text && { text }) })
    await this.call('Input.dispatchKeyEvent', { type: 'keyUp', ...values })
  }

  async insertText(text: string): Promise<void> {
    await this.call('Input.insertText', { text })
  }

  private mouse(type: string, { x, y }: Point, values: Record<string, unknown> = {}): Promise<unknown> {
    return this.call('Input.dispatchMouseEvent', { type, x, y, ...values })
  }
}

/**
 * Named keys come first, then a single character; null for anything else, such as "" or "Foo",
 * makes `pressKey` throw before it sends. Both "a" and "A" give number 65 and code "KeyA" but keep
 * their own text.
 */
function keyOf(key: string): { number: number; text?: string; code: string } | null {
  if (Object.hasOwn(KEYS, key)) return { ...KEYS[key], code: key === ' ' ? 'Space' : key }
  // Spreading counts code points, so an emoji stored as two UTF-16 units still passes as one
  // character.
  if ([...key].length !== 1) return null
  const capital = key.toUpperCase()
  if (/^[A-Z]$/.test(capital)) return { number: capital.charCodeAt(0), text: key, code: `Key${capital}` }
  if (/^\d$/.test(key)) return { number: key.charCodeAt(0), text: key, code: `Digit${key}` }
  return { number: 0, text: key, code: '' }
}
