type Listener = (path: string) => void

class FilesInWork extends Set<string> {
  private readonly listeners: Listener[] = []

  /** Hears of each file that is finished. */
  onFinished(listener: Listener): void {
    this.listeners.push(listener)
  }

  override delete(path: string): boolean {
    const wasInWork = super.delete(path)
    if (wasInWork) for (const tell of this.listeners) tell(path)
    return wasInWork
  }
}

/** Files that a recorder still writes, closes or converts. Recorders keep this list; the library shows and plays none of them. */
export const filesInWork = new FilesInWork()
