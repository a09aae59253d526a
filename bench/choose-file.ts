import type { Page } from 'playwright-core'

/** Gives a large file to the page's first field for files. The driver's own way takes twenty seconds. */
export async function chooseFile(page: Page, path: string): Promise<void> {
  const session = await page.context().newCDPSession(page)
  const { root } = await session.send('DOM.getDocument')
  const { nodeId } = await session.send('DOM.querySelector', { nodeId: root.nodeId, selector: 'input[type=file]' })
  await session.send('DOM.setFileInputFiles', { files: [path], nodeId })
  await session.detach()
}
