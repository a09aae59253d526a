// What an agent's eyes and hands can do inside a page. The host runs these in the page of whatever window an agent works.

/** A reference from the last snapshot, or the words on a control. */
export interface TargetQuery {
  ref?: string
  text?: string
}

export interface SnapshotElement {
  /** "e1", "e2" and so on, until the next snapshot. */
  ref: string
  role: string
  label: string
  value?: string
  disabled?: true
  on?: true
  offscreen?: true
}

export interface WindowSnapshot {
  title: string
  headings: string[]
  elements: SnapshotElement[]
}

/** Where a click would have to go, in the page's pixels. */
export interface LocatedTarget {
  x: number
  y: number
  label: string
  tag: string
  disabled: boolean
  /** What lies over the point and would take the click. */
  coveredBy: string | null
}

export type CursorKind = 'move' | 'click' | 'type'

export interface AgentHands {
  /** Numbers the controls anew and lists them. */
  snapshot(): Promise<WindowSnapshot>
  /** Brings the control into view. Null when nothing matches. */
  locate(query: TargetQuery): Promise<LocatedTarget | null>
  showCursor(x: number, y: number, kind: CursorKind): void
  /** The distance that the panel under the target has moved. Null when nothing matches. */
  scroll(query: TargetQuery & { x?: number; y?: number }, dy: number): number | null
  showsText(text: string): boolean
  /** Whether typed text would arrive anywhere. */
  takesText(): boolean
  /** While it is set, the page knows that what happens comes from an agent, who sees no file dialogs. */
  setActing(acting: boolean): void
}

/** On the page's root element while an agent's click or key is on its way. */
export const actingAttribute = 'data-agent-acts'
