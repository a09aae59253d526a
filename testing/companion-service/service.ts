// Stands in for the companion service Wrenlow: keeps to the service's addresses and answers as it would. `npm run service` starts
// it for development.

import { startStandIn, type StandIn } from '../stand-in-service'
import { Accounts } from './accounts'
import { reportRoutes } from './reports'
import { scriptRoutes } from './scripts'
import { voiceRoutes } from './voice'

/** Its address is for `WRENLOW_API_URL`. */
export interface CompanionService extends StandIn {
  accounts: Accounts
}

export async function startCompanionService(options?: { port?: number }): Promise<CompanionService> {
  const accounts = new Accounts()
  const service = await startStandIn((address) => ({
    ...accounts.routes, ...scriptRoutes(accounts), ...voiceRoutes(accounts), ...reportRoutes(accounts, address),
  }), options)
  return { ...service, accounts }
}
