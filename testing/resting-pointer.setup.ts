import { beforeEach } from 'vitest'
import { commands } from 'vitest/browser'

declare module 'vitest/browser' {
  interface BrowserCommands {
    /** Takes the pointer off the page. */
    restPointer(): Promise<void>
  }
}

// It still lies where the test or file before has left it, and may open what is there now.
beforeEach(() => commands.restPointer())
