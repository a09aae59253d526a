// What the sign-in to the avatar service keeps, and how it asks the user.

import { randomBytes } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { OAuthClientProvider } from '@modelcontextprotocol/sdk/client/auth.js'
import type { OAuthClientInformationMixed, OAuthClientMetadata, OAuthTokens } from '@modelcontextprotocol/sdk/shared/auth.js'
import { USER_DATA_DIR } from '../storage/folders'
import { isJsonObject } from '../storage/json-file'
import { readSecretFile, writeSecretFile } from '../storage/secret-file'
import { AVATAR_AUTH_CALLBACK_URL } from './auth-callback'

interface AvatarMcpAuthFile {
  clientInformation?: OAuthClientInformationMixed
  tokens?: OAuthTokens
  codeVerifier?: string
}

const authFile = join(USER_DATA_DIR, 'heygen-mcp-auth.enc')

async function loadAuth(): Promise<AvatarMcpAuthFile> {
  const stored = await readSecretFile(authFile)
  return isJsonObject(stored) ? stored : {}
}

export const hasAvatarTokens = async (): Promise<boolean> => Boolean((await loadAuth()).tokens?.access_token)
export const forgetAvatarAuth = () => rm(authFile, { force: true })

/** The protocol's client asks it for what is stored, and tells it where the user signs in. */
export class AvatarOAuthProvider implements OAuthClientProvider {
  /** Comes back with the code, so that nobody else's code is taken. */
  readonly expectedState = randomBytes(24).toString('base64url')
  readonly redirectUrl = AVATAR_AUTH_CALLBACK_URL
  readonly clientMetadata: OAuthClientMetadata = {
    client_name: 'Tavrix',
    redirect_uris: [AVATAR_AUTH_CALLBACK_URL],
    grant_types: ['authorization_code', 'refresh_token'],
    response_types: ['code'],
    token_endpoint_auth_method: 'none',
  }
  /** Where the user signs in. */
  signInAddress: string | null = null
  private isOver = false

  static async load(): Promise<AvatarOAuthProvider> {
    return new AvatarOAuthProvider(await loadAuth())
  }

  private constructor(private auth: AvatarMcpAuthFile) {}

  state = () => this.expectedState
  clientInformation = () => this.auth.clientInformation
  saveClientInformation = (clientInformation: OAuthClientInformationMixed) => this.save({ clientInformation })
  tokens = () => this.auth.tokens
  saveTokens = (tokens: OAuthTokens) => this.save({ tokens })
  saveCodeVerifier = (codeVerifier: string) => this.save({ codeVerifier })

  codeVerifier(): string {
    if (!this.auth.codeVerifier) throw new Error('No code verifier stored')
    return this.auth.codeVerifier
  }

  redirectToAuthorization(address: URL): void {
    this.signInAddress = address.href
  }

  /** The service knows these no more. */
  invalidateCredentials(scope: 'all' | 'client' | 'tokens' | 'verifier' | 'discovery'): Promise<void> {
    const isAll = scope === 'all'
    return this.save({
      ...((isAll || scope === 'client') && { clientInformation: undefined }),
      ...((isAll || scope === 'tokens') && { tokens: undefined }),
      ...((isAll || scope === 'verifier') && { codeVerifier: undefined }),
    })
  }

  /** The user has disconnected: what still comes is not kept. */
  end(): void {
    this.isOver = true
  }

  /** Holds for this run, even when the disk does not take it. */
  private async save(changes: Partial<AvatarMcpAuthFile>): Promise<void> {
    this.auth = { ...this.auth, ...changes }
    if (this.isOver) return
    await writeSecretFile(authFile, this.auth).catch((error) => console.warn('The sign-in to HeyGen could not be saved:', error))
  }
}
