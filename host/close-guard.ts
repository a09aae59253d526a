// Decides whether the editor may go. Several may ask at once (the window's cross, Home, a new recording, a quit):
// they share one question and its answer.

export type CloseChoice = 'save' | 'discard' | 'cancel'

interface GuardedEditor {
  ask(): Promise<CloseChoice>
  /** Asks the page to save; false when it could not or would not. */
  save(options: { silent: boolean }): Promise<boolean>
}

export class CloseGuard {
  hasUnsavedChanges = false
  private decision: Promise<boolean> | null = null
  private agreed = false

  constructor(private readonly editor: GuardedEditor) {}

  /** Asks the user when there is something to lose. */
  mayClose(): Promise<boolean> {
    return this.decide(() => this.askUser())
  }

  /** Saves without a question, and asks only when that fails. */
  mayCloseQuietly(): Promise<boolean> {
    return this.decide(async () => (await this.editor.save({ silent: true })) || this.askUser())
  }

  private async decide(question: () => Promise<boolean>): Promise<boolean> {
    if (this.agreed || (!this.decision && !this.hasUnsavedChanges)) return true
    this.decision ??= question().finally(() => {
      this.decision = null
    })
    const agreed = await this.decision
    // The answer was given for this moment: the window closes now.
    this.agreed ||= agreed
    return agreed
  }

  private async askUser(): Promise<boolean> {
    switch (await this.editor.ask()) {
      case 'save':
        return this.editor.save({ silent: false })
      case 'discard':
        return true
      case 'cancel':
        return false
    }
  }
}
