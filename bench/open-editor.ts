import type { Page } from 'playwright-core'
import type { TestApplication } from '../e2e/support/application'
import { waitFor } from '../e2e/support/screen'

/** The editor with a recording, once its preview shows. */
export async function openInEditor(application: TestApplication, recording: string): Promise<Page> {
  await (await application.page('home')).evaluate(async (video) => {
    await window.appApi!.setCurrentVideoPath(video)
    void window.appApi!.switchToEditor()
  }, recording)
  const page = await application.page('editor')
  await waitFor('the preview', () => page.locator('[data-ready=true]').count(), { timeoutMs: 60_000 })
  return page
}

/** Gives a large file to the page's first field for files. The driver's own way takes twenty seconds. */
export async function chooseFile(page: Page, path: string): Promise<void> {
  const session = await page.context().newCDPSession(page)
  const { root } = await session.send('DOM.getDocument')
  const { nodeId } = await session.send('DOM.querySelector', { nodeId: root.nodeId, selector: 'input[type=file]' })
  await session.send('DOM.setFileInputFiles', { files: [path], nodeId })
  await session.detach()
}
