import type { Size } from '../desktop'
import type { EnginePipe } from './engine-pipe'

type Fields = Record<string, unknown>
interface LayoutMetrics { cssLayoutViewport: { clientWidth: number; clientHeight: number } }
interface Evaluation<Value = unknown> {
  result: { value: Value }
  exceptionDetails?: { text: string; exception?: { description?: string; value?: unknown } }
}

export interface PageEvents {
  painted(): void
  loaded(): void
  failed(reason: string): void
  crashed(reason: string): void
  /** Something wants the page to close. False keeps it. */
  closing(): boolean
  /** The page asks for another window. */
  opening(url: string): void
}

/**
 * Ctrl and the wheel would enlarge every page of the engine for good, and tear them from their windows' outlines. A listener
 * that is added with the key comes too late for the first turn.
 */
const KEEP_SIZE = 'addEventListener("wheel", (event) => { if (event.ctrlKey) event.preventDefault() }, { passive: false });'

/** A page that hangs is not waited for any longer, nor is an engine. */
const LAST_WORDS_MS = 3000

async function forAWhile(work: Promise<unknown>): Promise<void> {
  let impatient: NodeJS.Timeout | undefined
  await Promise.race([work.catch(() => {}), new Promise((resolve) => { impatient = setTimeout(resolve, LAST_WORDS_MS) })])
  clearTimeout(impatient)
}

/** What the engine is told about one page, and what it tells. */
export class EnginePage {
  isLoading = true
  /** Why it could not be loaded. */
  failure: string | null = null
  private session = ''
  private target = ''
  private isGone = false
  private isCrashed = false
  private isPainted = false
  private isReloading = false
  private answer: ((text: string) => void) | null = null
  private release = () => {}
  /** Those who wait for an answer that won't come once the page has gone. */
  private readonly waiting = new Set<() => void>()

  constructor(private readonly pipe: EnginePipe, private readonly events: PageEvents) {}

  /** It starts to load. */
  async adopt(session: string, target: string, { script, background }: { script: string; background?: string }): Promise<void> {
    this.session = session
    this.target = target
    this.release = this.pipe.on(session, (event, values) => this.handle(event, values))
    await Promise.all([
      this.call('Page.enable'),
      this.call('Inspector.enable'),
      this.call('Page.setLifecycleEventsEnabled', { enabled: true }),
      this.call('Page.addScriptToEvaluateOnNewDocument', { source: KEEP_SIZE + script }),
      this.answer && this.call('Runtime.enable').then(() => this.call('Runtime.addBinding', { name: 'answer' })),
      background && this.call('Emulation.setDefaultBackgroundColorOverride', { color: colorOf(background) }),
    ])
    await this.call('Runtime.runIfWaitingForDebugger')
  }

  belongsTo(session: string): boolean {
    return this.session === session
  }

  /** The page or its engine has gone. */
  end(): void {
    this.isGone = true
    this.release()
    for (const settle of this.waiting) settle()
  }

  /**
   * Closes the page once it has put down what it still holds. The engine gives a closing page half a second for that, which is too
   * little on a busy machine.
   */
  async close({ hangs = false } = {}): Promise<void> {
    if (!this.isLoading && !this.isCrashed && !hangs) await forAWhile(this.read('dispatchEvent(new Event("pagehide")); undefined'))
    await forAWhile(this.pipe.call('Target.closeTarget', { targetId: this.target }))
  }

  reload(url: string): void {
    this.isLoading = true
    this.isCrashed = false
    this.failure = null
    void this.call('Page.navigate', { url }).catch(() => {})
  }

  call<Answer = Fields>(method: string, values?: Fields): Promise<Answer> {
    return this.pipe.call<Answer>(method, values, this.session)
  }

  /** Null when the page goes first: the engine then answers nothing more. */
  async callUntilGone<Answer = Fields>(method: string, values?: Fields): Promise<Answer | null> {
    if (this.isGone) return null
    let settle = () => {}
    const gone = new Promise<null>((resolve) => { settle = () => resolve(null) })
    this.waiting.add(settle)
    try {
      return await Promise.race([this.call<Answer>(method, values), gone])
    } catch (error) {
      if (this.isGone) return null
      throw error
    } finally {
      this.waiting.delete(settle)
    }
  }

  /** The value of an expression of this side's own. */
  async read<Value>(expression: string): Promise<Value> {
    return (await this.call<Evaluation<Value>>('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true })).result.value
  }

  /** Runs somebody's code as if the user had asked for it; what it throws is thrown here. */
  async evaluate(code: string): Promise<unknown> {
    const answer = await this.callUntilGone<Evaluation>('Runtime.evaluate', { expression: code, userGesture: true, awaitPromise: true, returnByValue: true })
    if (!answer) throw new Error('The window was closed meanwhile')
    const { result, exceptionDetails } = answer
    if (!exceptionDetails) return result.value
    const { text, exception } = exceptionDetails
    throw new Error(exception?.description?.split('\n')[0] ?? String(exception?.value ?? text))
  }

  async whenResponsive(): Promise<void> {
    await this.callUntilGone('Runtime.evaluate', { expression: '0' })
  }

  /** How much room its body takes. */
  measure(): Promise<Size> {
    return this.read('(({ width, height }) => ({ width: Math.ceil(width), height: Math.ceil(height) }))(document.body.getBoundingClientRect())')
  }

  async capture({ widest = Infinity, scaleFactor }: { widest?: number; scaleFactor: number }): Promise<Buffer> {
    const { cssLayoutViewport: { clientWidth: width, clientHeight: height } } = await this.call<LayoutMetrics>('Page.getLayoutMetrics')
    const pictureWidth = width * scaleFactor
    const { data } = await this.call<{ data: string }>('Page.captureScreenshot', {
      format: 'png', ...(pictureWidth > widest && { clip: { x: 0, y: 0, width, height, scale: widest / pictureWidth } }),
    })
    return Buffer.from(data, 'base64')
  }

  /** The text that a document of the desktop's own gives to its `answer` function. */
  awaitAnswer(): Promise<string> {
    return new Promise((resolve) => { this.answer = resolve })
  }

  /** From now on `closing` is asked. The engine asks only when the page wants it to and the user has touched the page; both are arranged here. */
  askBeforeClosing(): void {
    void this.call('Runtime.evaluate', {
      expression: 'addEventListener("beforeunload", (event) => event.preventDefault()); undefined', userGesture: true,
    }).catch(() => {})
  }

  private handle(event: string, values: Fields): void {
    switch (event) {
      case 'Page.lifecycleEvent':
        if (values.name === 'firstPaint' && !this.isPainted) {
          this.isPainted = true
          this.events.painted()
        }
        return
      case 'Page.frameNavigated': {
        const frame = values.frame as { parentId?: string; unreachableUrl?: string }
        if (!frame.parentId && frame.unreachableUrl) this.fail(`The page could not be loaded: ${frame.unreachableUrl}`)
        return
      }
      case 'Page.loadEventFired':
        if (this.failure) return
        this.isLoading = false
        return this.events.loaded()
      case 'Page.javascriptDialogOpening':
        if (values.type === 'beforeunload') {
          // A page that loads itself anew knows what it does; only closing is the window's matter.
          const accept = this.isLoading || this.isReloading || this.events.closing()
          void this.call('Page.handleJavaScriptDialog', { accept }).catch(() => {})
        }
        return
      case 'Page.frameRequestedNavigation':
        this.isReloading ||= values.reason === 'reload'
        return
      case 'Page.frameClearedScheduledNavigation':
        this.isReloading = false
        return
      case 'Page.windowOpen':
        return this.events.opening(values.url as string)
      case 'Runtime.bindingCalled':
        return this.answer?.(values.payload as string)
      case 'Inspector.targetCrashed':
        this.isLoading = false
        this.isCrashed = true
        return this.events.crashed('The page ended unexpectedly')
    }
  }

  private fail(reason: string): void {
    this.isLoading = false
    this.failure = reason
    this.events.failed(reason)
  }
}

function colorOf(text: string): { r: number; g: number; b: number; a: number } {
  const [r, g, b, a = 255] = (/^#(..)(..)(..)(..)?$/.exec(text)?.slice(1) ?? ['00', '00', '00']).map((part) => parseInt(part ?? 'ff', 16))
  return { r, g, b, a: a / 255 }
}
