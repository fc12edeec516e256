import { agentAuthMissing } from '../../../agents/presentationStatus.ts'
import {
  AgentRequirementNotice,
  agentRequirementOf,
} from '../../../composer/notices/AgentRequirementNotice.tsx'
import { AgentSignInNotice } from '../../../composer/notices/AgentSignInNotice.tsx'
import type { DockSurroundings } from '../dockSurroundings.ts'
import { dismissAuthenticationFailures, isAuthenticationFailure } from '../errorDockStates.ts'

/**
 * Whether the user has to sign in to the agent's service. Also checks the thread's errors, because the host
 * may not know yet that a session has expired.
 */
export function needsSignIn({ agentStatus, docks }: DockSurroundings): boolean {
  if (!agentStatus) return false
  return (
    agentAuthMissing(agentStatus) ||
    docks.errorDockStates.some(({ message }) => isAuthenticationFailure(message))
  )
}

/** Shows what the thread's agent needs before it can run, such as a sign-in. */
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
