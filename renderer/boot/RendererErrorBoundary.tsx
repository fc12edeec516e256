import { Component, type ErrorInfo, type ReactNode } from 'react'
import { buildCrashReport, type CrashReport } from './crashReport.ts'
import { CrashScreen } from './CrashScreen.tsx'
import { recoverFromStaleBuild } from './staleBuild.ts'

interface State {
  report?: CrashReport
  /** The page is about to load a newer build: nothing is worth showing any more. */
  isReloading?: boolean
}

/** Turns a failure to render the interface into the crash screen. The render root reports the error. */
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
