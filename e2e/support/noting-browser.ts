import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { waitFor } from './screen'

/** The user's browser, which only notes what it is to open. Its files lie in the folder. */
export class NotingBrowser {
  private readonly programs: string
  private readonly note: string

  constructor(folder: string) {
    this.programs = join(folder, 'programs')
    this.note = join(folder, 'opened-address')
    mkdirSync(this.programs)
    writeFileSync(join(this.programs, 'xdg-open'), `#!/bin/sh\nprintf %s "$1" > "${this.note}"\n`, { mode: 0o755 })
  }

  /** For the `PATH` of the application. */
  get path(): string {
    return `${this.programs}:${process.env.PATH}`
  }

  /** What it was last asked to open, or soon will be. */
  openedAddress(): Promise<string> {
    return waitFor('the browser', () => readFileSync(this.note, 'utf8'))
  }

  forget(): void {
    rmSync(this.note, { force: true })
  }
}
