import { Component, type ReactNode } from 'react'

type Props = {
  fallback: ReactNode
  /** Changing it renders the children again after a failure. */
  resetKey?: unknown
  children: ReactNode
}
type State = { hasFailed: boolean; resetKey: unknown }

/** Shows a fallback instead of the crash screen when its children fail to render. */
export class FallbackBoundary extends Component<Props, State> {
  override state = { hasFailed: false, resetKey: this.props.resetKey }

  static getDerivedStateFromError(): Partial<State> {
    return { hasFailed: true }
  }

  static getDerivedStateFromProps({ resetKey }: Props, state: State): State | null {
    return resetKey === state.resetKey ? null : { hasFailed: false, resetKey }
  }

  override render(): ReactNode {
    return this.state.hasFailed ? this.props.fallback : this.props.children
  }
}
