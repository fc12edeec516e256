import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { callHost } from '../../runtime/bridge.ts'
import {
  agentAcpSignInMethod,
  agentLoginEnv,
  agentPrefersTerminalLogin,
  agentStatusEnvFields,
} from '../agentSignIn.ts'
import { resolveAgentStatusForPresentation } from '../presentationStatus.ts'
import { refreshAgentStatusOn } from '../statuses/detectAgents.ts'
import { runAgentLoginCommand } from './runAgentLoginCommand.ts'

export type SignInWay =
  | { kind: 'login'; command: string }
  | { kind: 'acp'; methodId: string; methodName: string }
  | { kind: 'settings' | 'elsewhere' }

/**
 * Returns how the user can sign in to an agent. The agent's own method opens a browser on the agent's
 * machine. If this app itself runs in a browser, the user may be at another machine, so only the settings
 * offer that method.
 */
export function chooseSignInWay(
  status: AgentStatus,
  place: { isRemote: boolean; isOnThisDesktop: boolean },
): SignInWay {
  const method = place.isOnThisDesktop ? agentAcpSignInMethod(status) : undefined
  if (place.isRemote && !status.loginCommand) return { kind: method ? 'settings' : 'elsewhere' }
  if (status.loginCommand && (!method || place.isRemote || agentPrefersTerminalLogin(status)))
    return { kind: 'login', command: status.loginCommand }
  if (method) return { kind: 'acp', methodId: method.id, methodName: method.name }
  return { kind: place.isOnThisDesktop ? 'settings' : 'elsewhere' }
}

/** Signs in to an agent. Resolves after the agent's status was refreshed. */
export async function signInAgent(
  way: Extract<SignInWay, { kind: 'login' | 'acp' }>,
  {
    agentStatus: status,
    project,
    onAuthenticated,
  }: { agentStatus: AgentStatus; project?: Project | undefined; onAuthenticated?: (() => void) | undefined },
): Promise<void> {
  const { kind: agentKind, label } = status
  let isSignedIn = true
  if (way.kind === 'acp') {
    await callHost('authenticateAcpAgent', {
      agentKind,
      methodId: way.methodId,
      ...agentStatusEnvFields(status),
    })
    ignoreFailure(callHost('focusWindow'))
  } else {
    const exitCode = await new Promise<number | undefined>((onCommandComplete) => {
      const request = {
        label,
        status,
        project,
        command: way.command,
        env: agentLoginEnv(status),
        onCommandComplete,
      }
      if (!runAgentLoginCommand(request)) onCommandComplete(undefined)
    })
    if (exitCode === undefined) return
    isSignedIn = exitCode === 0
  }
  if (isSignedIn) onAuthenticated?.()
  const fresh = await refreshAgentStatusOn(status, project?.remoteServerId)
  if (!isSignedIn) return
  // Check the new status, because the command also succeeds if the user quits it without signing in.
  const { presentationMode } = status.capabilities
  if (fresh && resolveAgentStatusForPresentation(fresh, presentationMode).authState === 'missing')
    throw stillSignedOut(label)
  toast.success(t('Signed in to {name}.', { name: label }))
}

export const stillSignedOut = (name: string) => new Error(t('{name} still asks for a sign-in.', { name }))
