/*
 * Keeps a list of backgrounds in a store and carries its changes over to what is kept for other
 * projects. They come from the open document's wallpaper, from a picture handed in or from a film
 * the user picks. Loads, additions and removals run one after another on a single promise chain,
 * so each step sees the list that the one before it left. A session that keeps no preferences
 * still loads the list, but changes it in memory alone.
 */
import { toast } from 'sonner'
import { createStore, type StoreApi } from 'zustand/vanilla'
import { extensionHost } from '../../extensions/extension-host'
import { isAppAssetPath, isVideoPath } from '../../render/assets/asset-sources'
import { describeError } from '../../shell/describe-error'
import { isWebAddress, takeOverNextBackground } from '../../shell/editor-preferences'
import { deleteOwnBackground, loadOwnBackgrounds, saveOwnBackground, takeOverBackgrounds } from '../../shell/own-backgrounds'
import { pageObjects } from '../../shell/page-objects'
import type { EditorSession } from './editor-session'
import { isShownFilm } from './shown-film'

/**
 * Reached after the background is already in the list, which keeps it: a failed save costs the
 * later sessions, not this one.
 */
function tellNotKept(error: unknown): void {
  console.warn('A background could not be kept:', error)
  toast.error('The background is only in this project', { description: `It could not be kept for others: ${describeError(error)}` })
}

/** The backgrounds that the user has brought along: pictures as data URLs and films by their paths, the same in every project. */
export class BackgroundShelf {
  readonly store: StoreApi<readonly string[]> = createStore<readonly string[]>(() => [])
  private readonly session: EditorSession
  /** Changes wait for what is kept, and follow each other. */
  private last: Promise<unknown> = Promise.resolve()

  constructor(session: EditorSession) {
    this.session = session
  }

  /** What a project has as its background joins the others. Answers how to end it. */
  start(): () => void {
    // Queued ahead of the adoption, because loading replaces the whole list and would drop what
    // had been added before it.
    this.inTurn(() => this.load())
    // The subscription below reports changes alone, so the wallpaper already there is taken here.
    void this.adopt(this.session.state.document.wallpaper)
    return this.session.store.subscribe(({ document }, before) => {
      if (document.wallpaper !== before.document.wallpaper) void this.adopt(document.wallpaper)
    })
  }

  private async adopt(wallpaper: string): Promise<void> {
    if (isWebAddress(wallpaper)) return
    if (!isVideoPath(wallpaper)) return wallpaper.startsWith('data:image') ? this.keepFirst(wallpaper) : undefined
    // Until the extensions have started, a film may be one of theirs.
    await extensionHost.autoActivateBuiltins()
    const isContributed = extensionHost.getContributedWallpapers().some(({ resolvedUrl }) => resolvedUrl === wallpaper)
    if (!isContributed && !isAppAssetPath(wallpaper)) this.keepFirst(wallpaper)
  }

  /** Settles once the host has all of them. */
  async whenStored(): Promise<void> {
    await this.last
  }

  private inTurn(step: () => Promise<void>): void {
    // The catch leaves a resolved promise behind, so one failed step does not hold up those after
    // it.
    this.last = this.last.then(step).catch((error) => console.warn('Failed to keep the own backgrounds:', error))
  }

  private async load(): Promise<void> {
    if (this.session.keepsPreferences) {
      await Promise.all([takeOverBackgrounds(), takeOverNextBackground()])
        .catch((error) => console.warn('Failed to take over the backgrounds of an earlier version:', error))
    }
    // Replaces the state: merging, as the store does by default, would turn the array into a plain
    // object.
    this.store.setState(await loadOwnBackgrounds(), true)
  }

  private keepFirst(background: string): void {
    // The negated time makes later additions smaller: added at 1000 and 2000, they get -1000 and
    // -2000, so ascending places put the newest first, as the list does.
    this.keep(background, -Date.now(), (others) => [background, ...others])
  }

  private keep(background: string, place: number, add: (others: readonly string[]) => readonly string[]): void {
    this.inTurn(async () => {
      const backgrounds = this.store.getState()
      // Looked up inside the step, so a background whose addition was still queued is found too.
      if (backgrounds.includes(background)) return
      this.store.setState(add(backgrounds), true)
      if (this.session.keepsPreferences) await saveOwnBackground(background, place).catch(tellNotKept)
    })
  }

  addPicture(dataUrl: string): void {
    // Queued before the wallpaper changes: that change makes the subscription offer the same
    // picture for the front, where it is then found as a duplicate and stays last.
    this.keep(dataUrl, Date.now(), (others) => [...others, dataUrl])
    this.session.change({ wallpaper: dataUrl })
  }

  /** Lets the user choose a film. */
  async pickVideo(): Promise<void> {
    try {
      await this.session.ifStillOpen(async () => pageObjects.appApi?.openVideoFilePicker(), (picked) => {
        const path = picked?.success && picked.path
        if (!path) return undefined
        if (!isVideoPath(path)) return void toast.error('Unsupported format', { description: 'Please select a video file (mp4, webm, mov, etc.)' })
        return this.session.ifStillOpen(() => isShownFilm(path), (isShown) => {
          if (!isShown) return
          this.keepFirst(path)
          this.session.change({ wallpaper: path })
          toast.success('Video background added')
        })
      })
    } catch {
      toast.error('Failed to import video background')
    }
  }

  remove(background: string): void {
    // Waits its turn, so a save of the same background that began earlier has ended before the
    // deletion.
    this.inTurn(async () => {
      this.store.setState((backgrounds) => backgrounds.filter((each) => each !== background), true)
      if (this.session.keepsPreferences) await deleteOwnBackground(background)
    })
  }
}
