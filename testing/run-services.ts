// Starts the stand-ins for remote services by hand, for development.

import { startAvatarService } from './avatar-service/service'
import { startCompanionService } from './companion-service/service'

/**
 * Both ports are fixed, so a second copy cannot listen beside a first that still runs.
 */
const { url, accounts } = await startCompanionService({ port: 7340 })
const avatars = await startAvatarService({ port: 7341 })
console.log(`The stand-ins for Wrenlow and for the avatar service listen. Start Tavrix beside them:

  WRENLOW_API_URL=${url} TAVRIX_AVATAR_URL=${avatars.url} HEYGEN_API_KEY=${avatars.key} npm start

Links that sign in to Wrenlow:`)
// The map's key is the token itself, and its value has the user's id. URLSearchParams escapes
// both, so a "&" or "+" in them survives the link.
for (const [token, { id, name }] of accounts.owners) console.log(`  ${name}: tavrix://auth?${new URLSearchParams({ token, userId: id })}`)
for (const [sessionId, { testerName }] of accounts.testers) console.log(`  ${testerName}, tester: tavrix://tester-auth?${new URLSearchParams({ sessionId })}`)
