// Who is signed in to the companion service, and what may be done there.

export interface AuthStatus {
  loggedIn: boolean
  name: string | null
  userId: string | null
  selectedRepoId: string | null
  selectedRepoName: string | null
  tester: { name: string; email: string } | null
}

/** A repository into which the signed-in person may file. */
export interface ServiceRepo {
  id: string
  /** As `fullName`. */
  name: string
  fullName: string
  /** Whether the service's assistant helps with reports. Only said for those of a reporter session. */
  aiAssistEnabled?: boolean
}

/** A tester has signed in by a link. */
export interface ReporterChange {
  name: string
  isTester: true
}

export type AccessRefusal = 'signed-out' | 'tester-ended' | 'tester-off'

/** What the service answered, or a sentence for the user. With a `reason`, nobody who may use the AI is signed in. */
export type ServiceAnswer<Data = unknown> = ({ ok: true } & Data) | { ok: false; error: string; reason?: AccessRefusal }

/** Whether the AI writes for whoever is signed in. */
export type AiAccessResult = { ok: true; as: 'owner' | 'tester'; repoId: string | null } | { ok: false; reason: AccessRefusal; error: string }
