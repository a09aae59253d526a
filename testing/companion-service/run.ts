// Starts the stand-in by hand, for development.

import { startCompanionService } from './service'

const PORT = 7340

const { url, accounts } = await startCompanionService({ port: PORT })
console.log(`The companion service's stand-in listens. Start Tavrix beside it:

  WRENLOW_API_URL=${url} npm start

Links that sign in:`)
// Tokens and session ids come from the accounts of the service just started, so it recognises
// whoever follows these links. URLSearchParams encodes them for use in an address.
for (const [token, { id, name }] of accounts.owners) console.log(`  ${name}: tavrix://auth?${new URLSearchParams({ token, userId: id })}`)
for (const [sessionId, { testerName }] of accounts.testers) console.log(`  ${testerName}, tester: tavrix://tester-auth?${new URLSearchParams({ sessionId })}`)
