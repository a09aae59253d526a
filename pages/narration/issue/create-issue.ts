export interface IssueState {
  readonly isCreating: boolean
  readonly url: string | null
  readonly error: string | null
}

export const noIssue: IssueState = { isCreating: false, url: null, error: null }
