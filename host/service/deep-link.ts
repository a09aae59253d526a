import { appendDebugLog } from '../debug-log'

export const LINK_SCHEME = 'tavrix'

/** The first link of the application's own scheme among a start's arguments. */
export const findLink = (args: string[]) => args.find((arg) => arg.startsWith(`${LINK_SCHEME}://`)) ?? null

/** Links bring sign-ins; until there are any, a link is only noted, without the secrets in its query. */
export async function handleDeepLink(link: string): Promise<void> {
  appendDebugLog('rec', `Link received: ${link.split(/[?#]/)[0]}`)
}
