import { createStore, type StoreApi } from 'zustand/vanilla'
import type { AvatarAccountAnswer, AvatarGroup, AvatarLook } from '../../../bridge/avatar-records'
import { errorText } from '../../../bridge/error-text'
import type { AvatarClip } from '../../model/bubble'
import { pageObjects } from '../../shell/page-objects'
import { readAvatarChoices, writeAvatarChoices, type AvatarChoices } from './avatar-choices'

/** A clip that has just been made, and the recording that it is for. */
export interface ReadyAvatar {
  recordingPath: string
  clip: AvatarClip
}

/** What the avatar service is asked for; null before its first answer. */
export interface Listing<Item> {
  readonly items: readonly Item[] | null
  readonly isLoading: boolean
  readonly error: string | null
}

const notAsked = { items: null, isLoading: false, error: null }

export type AvatarServiceAccount = Omit<Extract<AvatarAccountAnswer, { ok: true }>, 'ok'>

export interface AvatarsState {
  readonly choices: AvatarChoices
  readonly photoPath: string | null
  /** Null until it is known. */
  readonly hasKey: boolean | null
  /** The user's own, when it is connected. */
  readonly account: AvatarServiceAccount | null
  readonly isConnecting: boolean
  readonly groups: Listing<AvatarGroup>
  /** Those of the chosen group. */
  readonly looks: Listing<AvatarLook>
}

/** Who may speak the narration: what the user has chosen, and what the avatar service offers. Lives as long as the window. */
export class Avatars {
  readonly store: StoreApi<AvatarsState> = createStore<AvatarsState>(() => ({
    choices: readAvatarChoices(), photoPath: null, hasKey: null, account: null, isConnecting: false, groups: notAsked, looks: notAsked,
  }))
  private searches = 0

  get state(): AvatarsState {
    return this.store.getState()
  }

  /** The panel has come. */
  refresh(): void {
    void pageObjects.appApi?.avatarKeyStatus?.().catch(() => ({ hasKey: false })).then(({ hasKey }) => this.store.setState({ hasKey }))
    void this.refreshAccount()
    this.loadMissing()
  }

  choose(changes: Partial<AvatarChoices>): void {
    const choices = { ...this.state.choices, ...changes }
    this.store.setState({ choices })
    writeAvatarChoices(choices)
    this.loadMissing()
  }

  private loadMissing(): void {
    const { choices: { source, group }, groups, looks } = this.state
    if (source !== 'library') return
    if (group && !looks.items && !looks.isLoading) void this.loadLooks(group.id)
    if (!group && !groups.items && !groups.isLoading) void this.search('')
  }

  async search(text: string): Promise<void> {
    const search = ++this.searches
    this.store.setState(({ groups }) => ({ groups: { ...groups, isLoading: true, error: null } }))
    const answer = await pageObjects.appApi!.searchAvatarGroups(text).catch((error) => ({ ok: false as const, error: errorText(error) }))
    if (search !== this.searches) return
    // What was there stays beside the reason why nothing newer came.
    this.store.setState(({ groups }) => ({
      groups: answer.ok ? { ...notAsked, items: answer.groups } : { ...groups, isLoading: false, error: answer.error || 'Could not load avatars' },
    }))
  }

  openGroup({ id, name }: AvatarGroup): void {
    this.store.setState({ looks: notAsked })
    this.choose({ group: { id, name }, lookId: null })
  }

  closeGroup(): void {
    this.store.setState({ looks: notAsked })
    this.choose({ group: null, lookId: null })
  }

  private async loadLooks(groupId: string): Promise<void> {
    this.store.setState({ looks: { ...notAsked, isLoading: true } })
    const answer = await pageObjects.appApi!.listGroupLooks(groupId).catch((error) => ({ ok: false as const, error: errorText(error) }))
    if (this.state.choices.group?.id !== groupId) return
    this.store.setState({ looks: answer.ok ? { ...notAsked, items: answer.looks } : { ...notAsked, error: answer.error || 'Could not load looks' } })
  }

  /** The chosen one, as far as the service has told of it. */
  get look(): AvatarLook | null {
    const { choices, looks } = this.state
    return looks.items?.find(({ id }) => id === choices.lookId) ?? null
  }

  async pickPhoto(): Promise<void> {
    const { path } = await pageObjects.appApi!.pickAvatarPhoto()
    if (path) this.store.setState({ photoPath: path })
  }

  /** Whether the account is still connected, and what it holds. A service that can't be reached leaves it as it is. */
  async refreshAccount(): Promise<void> {
    const host = pageObjects.appApi
    const status = await host?.heygenMcpStatus?.().catch(() => null)
    if (this.state.isConnecting) return
    if (!status?.connected) return this.store.setState({ account: null })
    this.store.setState(({ account }) => ({ account: account ?? {} }))
    const answer = await host!.heygenMcpUser().catch(() => null)
    if (this.state.account && answer) this.take(answer)
  }

  async connectAccount(): Promise<string | null> {
    this.store.setState({ isConnecting: true })
    try {
      const answer = await pageObjects.appApi!.heygenMcpConnect()
      this.take(answer)
      return answer.ok ? null : answer.error
    } finally {
      this.store.setState({ isConnecting: false })
    }
  }

  async disconnectAccount(): Promise<void> {
    this.store.setState({ account: null })
    await pageObjects.appApi!.heygenMcpDisconnect()
  }

  private take(answer: AvatarAccountAnswer): void {
    if (answer.ok) {
      const { email, plan, creditsRemaining } = answer
      this.store.setState({ account: { email, plan, creditsRemaining } })
    } else if (answer.reason === 'signed-out') this.store.setState({ account: null })
  }
}
