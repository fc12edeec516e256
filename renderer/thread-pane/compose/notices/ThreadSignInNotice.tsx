import { agentAuthMissing } from '../../../agents/presentationStatus.ts'
import {
  AgentRequirementNotice,
  agentRequirementOf,
} from '../../../composer/notices/AgentRequirementNotice.tsx'
import { AgentSignInNotice } from '../../../composer/notices/AgentSignInNotice.tsx'
import type { DockSurroundings } from '../dockSurroundings.ts'
import { dismissAuthenticationFailures, isAuthenticationFailure } from '../errorDockStates.ts'

/** The host may not know yet that a session has expired: the thread's errors tell too. */
export function needsSignIn({ agentStatus, docks }: DockSurroundings): boolean {
  if (!agentStatus) return false
  return (
    agentAuthMissing(agentStatus) ||
    docks.errorDockStates.some(({ message }) => isAuthenticationFailure(message))
  )
}

/** What the thread's agent lacks in order to run, if anything. */
export function ThreadSignInNotice(props: DockSurroundings & { multilineDescription?: boolean }) {
  const { thread, project, agentStatus, docks } = props
  const requirement = agentRequirementOf(agentStatus)
  if (agentStatus && requirement)
    return (
      <AgentRequirementNotice
        requirement={requirement}
        agentStatus={agentStatus}
        project={project}
        multilineDescription={props.multilineDescription}
        hidesFailure={docks.errorDockStates.some(({ message }) => message === agentStatus.installFailure)}
      />
    )
  if (!agentStatus || !needsSignIn(props)) return null
  return (
    <AgentSignInNotice
      key={agentStatus.kind}
      threadId={thread.id}
      agentStatus={agentStatus}
      project={project}
      multilineDescription={props.multilineDescription}
      onAuthenticated={() => dismissAuthenticationFailures(docks.errorDockStates, docks.onDismissError)}
    />
  )
}
