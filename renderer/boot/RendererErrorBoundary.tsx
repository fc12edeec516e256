import { Component, type ErrorInfo, type ReactNode } from 'react'
import { buildCrashReport, type CrashReport } from './crashReport.ts'
import { CrashScreen } from './CrashScreen.tsx'
import { recoverFromStaleBuild } from './staleBuild.ts'

interface State {
  report?: CrashReport
  /** Whether the page is about to load a newer build. Nothing needs to be shown until then. */
  isReloading?: boolean
}

/** Shows the crash screen if the interface can't be rendered. The render root reports the error. */
export class RendererErrorBoundary extends Component<{ children: ReactNode }, State> {
  override state: State = {}

  static getDerivedStateFromError(error: unknown): State {
    return { isReloading: recoverFromStaleBuild(error), report: buildCrashReport('render', error) }
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    if (!this.state.isReloading)
      this.setState({ report: buildCrashReport('render', error, { componentStack }) })
  }

  override render() {
    const { report, isReloading } = this.state
    if (!report) return this.props.children
    return isReloading ? null : <CrashScreen report={report} />
  }
}
