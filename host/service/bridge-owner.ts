// The owner for whom steps are uploaded and scripts written: whoever has signed in here, or in a connected browser extension.

import type { ServiceUser } from './service-client'
import { loadServiceAuth } from './stored-sign-ins'

export type BridgeOwner = ServiceUser & { token: string }

let bridgeOwner: BridgeOwner | null = null

export const getBridgeOwner = () => bridgeOwner

/** Until somebody signs in or out here. */
export function useExtensionOwner(owner: BridgeOwner): void {
  bridgeOwner = owner
}

/** Back to the sign-in that is stored here, if there is one. */
export async function refreshBridgeOwner(): Promise<void> {
  const auth = await loadServiceAuth()
  bridgeOwner = auth && { id: auth.userId, name: auth.name, token: auth.token }
}
