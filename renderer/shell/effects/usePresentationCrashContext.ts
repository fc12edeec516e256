import { useEffect } from 'react'
import { useHostAgentStatuses } from '../../agents/statuses/hostAgentStatuses.ts'
import { setCrashFeatureContext } from '../../frame/telemetry/crashReporting.ts'
import { useFocusedPaneId } from '../../state/selectors/panes.ts'
import { useProject, useThread } from '../../state/selectors/records.ts'

/**
 * Adds to crash reports which agent the focused thread uses, and whether it is shown as a chat or a terminal.
 */
export function usePresentationCrashContext(): void {
  const thread = useThread(useFocusedPaneId())
  const provider = thread?.agentKind
  const agents = useHostAgentStatuses(thread?.remoteServerId, useProject(thread?.projectId)?.location)
  const presentation =
    thread?.presentationMode ??
    agents.find(({ kind }) => kind === provider)?.capabilities.presentationMode ??
    'terminal'
  useEffect(() => {
    if (!provider) return
    const runtimeKind = presentation === 'terminal' ? 'pty' : 'structured'
    setCrashFeatureContext({ provider, presentation, runtimeKind, featureArea: 'thread' })
    return () => setCrashFeatureContext(null)
  }, [provider, presentation])
}
