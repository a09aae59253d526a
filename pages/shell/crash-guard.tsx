import { Component, type ReactNode } from 'react'
import { recordEditorAction } from './action-log'

interface CrashGuardProps {
  /** Shown in place of views that have failed; `retry` draws them anew. */
  fallback: (retry: () => void) => ReactNode
  children: ReactNode
}

/** Keeps the window when a view fails: the session goes on around it, so nothing that was edited is lost. */
export class CrashGuard extends Component<CrashGuardProps, { hasFailed: boolean }> {
  override state = { hasFailed: false }

  static getDerivedStateFromError() {
    return { hasFailed: true }
  }

  override componentDidCatch(error: unknown): void {
    recordEditorAction('view-crashed', { error: String(error) })
  }

  override render(): ReactNode {
    return this.state.hasFailed ? this.props.fallback(() => this.setState({ hasFailed: false })) : this.props.children
  }
}
