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

  /** What is not on disk yet is stored now. The user is asked only when that fails: then there is something to lose. */
  async mayClose(): Promise<boolean> {
    if (this.agreed || (!this.decision && !this.hasUnsavedChanges)) return true
    this.decision ??= this.saveOrAsk().finally(() => {
      this.decision = null
    })
    const agreed = await this.decision
    // The answer was given for this moment: the window closes now.
    this.agreed ||= agreed
    return agreed
  }

  private async saveOrAsk(): Promise<boolean> {
    if (await this.editor.save({ silent: true })) return true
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
