import { toast } from 'sonner'
import { createStore, type StoreApi } from 'zustand/vanilla'
import { extensionHost } from '../../extensions/extension-host'
import { isAppAssetPath, isVideoPath } from '../../render/assets/asset-sources'
import { saveEditorPreferencesSoon } from '../../shell/editor-preferences'
import { pageObjects } from '../../shell/page-objects'
import type { EditorSession } from './editor-session'

/** The backgrounds that the user has brought along: pictures as data URLs and films by their paths, the same in every project. */
export class BackgroundShelf {
  readonly store: StoreApi<readonly string[]>
  private readonly session: EditorSession

  constructor(session: EditorSession) {
    this.session = session
    this.store = createStore(() => session.preferences.customWallpapers)
  }

  /** What a project has as its background joins the others. Answers how to end it. */
  start(): () => void {
    void this.adopt(this.session.state.document.wallpaper)
    return this.session.store.subscribe(({ document }, before) => {
      if (document.wallpaper !== before.document.wallpaper) void this.adopt(document.wallpaper)
    })
  }

  private async adopt(wallpaper: string): Promise<void> {
    if (!isVideoPath(wallpaper)) return wallpaper.startsWith('data:image') ? this.keepFirst(wallpaper) : undefined
    // Until the extensions have started, a film may be one of theirs.
    await extensionHost.autoActivateBuiltins()
    const isContributed = extensionHost.getContributedWallpapers().some(({ resolvedUrl }) => resolvedUrl === wallpaper)
    if (!isContributed && !isAppAssetPath(wallpaper)) this.keepFirst(wallpaper)
  }

  private keepFirst(background: string): void {
    const backgrounds = this.store.getState()
    if (!backgrounds.includes(background)) this.keep([background, ...backgrounds])
  }

  private keep(backgrounds: readonly string[]): void {
    this.store.setState(backgrounds, true)
    if (this.session.keepsPreferences) saveEditorPreferencesSoon({ customWallpapers: backgrounds })
  }

  addPicture(dataUrl: string): void {
    const backgrounds = this.store.getState()
    if (!backgrounds.includes(dataUrl)) this.keep([...backgrounds, dataUrl])
    this.session.change({ wallpaper: dataUrl })
  }

  /** Lets the user choose a film. */
  async pickVideo(): Promise<void> {
    try {
      await this.session.ifStillOpen(async () => pageObjects.appApi?.openVideoFilePicker(), (picked) => {
        if (!picked?.success || !picked.path) return
        if (!isVideoPath(picked.path)) {
          toast.error('Unsupported format', { description: 'Please select a video file (mp4, webm, mov, etc.)' })
          return
        }
        this.keepFirst(picked.path)
        this.session.change({ wallpaper: picked.path })
        toast.success('Video background added')
      })
    } catch {
      toast.error('Failed to import video background')
    }
  }

  remove(background: string): void {
    this.keep(this.store.getState().filter((each) => each !== background))
  }
}
