import { pageObjects } from './page-objects'

let known: string | undefined

function guessPlatform() {
  if (typeof navigator === 'undefined') return 'win32'
  const agent = navigator as Navigator & { userAgentData?: { platform?: string } }
  const text = agent.userAgentData?.platform || agent.userAgent || ''
  return /mac|iphone|ipad|ipod/i.test(text) ? 'darwin' : /linux/i.test(text) ? 'linux' : 'win32'
}

/** The platform's name as the host knows it, "darwin", "win32" or "linux"; without a host, by the page's own lights. */
export async function resolvePlatform(): Promise<string> {
  if (known === undefined) {
    try {
      known = (await pageObjects.appApi?.getPlatform()) ?? guessPlatform()
    } catch {
      known = guessPlatform()
    }
  }
  return known
}

export const isMacPlatform = async () => (await resolvePlatform()) === 'darwin'
