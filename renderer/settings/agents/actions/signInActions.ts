import { agentStatusEnvFields } from '../../../agents/agentSignIn.ts'
import { runAgentLoginCommand } from '../../../agents/runs/runAgentLoginCommand.ts'
import { stillSignedOut } from '../../../agents/runs/signInAgent.ts'
import type { AgentStatus, AuthMethod } from '../../../contracts/records/agents/agentStatus.ts'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { type MachineHost, rediscoverKind, refreshKind } from '../host/useMachineHost.ts'
import { isAgentMethod } from '../page/signIn/signInRules.ts'

/**
 * Signs in through the agent or in a terminal, depending on the method. Resolves once the agent's status has
 * been read again.
 */
export async function signIn(
  host: MachineHost,
  status: AgentStatus,
  method: AuthMethod,
  onVerifying?: () => void,
): Promise<void> {
  const { kind: agentKind, label } = status
  if (isAgentMethod(method)) {
    await host.client.callProcedure('authenticateAcpAgent', {
      agentKind,
      methodId: method.id,
      ...agentStatusEnvFields(status),
    })
    host.client.focusAfterAuth()
  } else if (!(await runLogin(host, status, method))) return
  onVerifying?.()
  const fresh = await rediscoverKind(host, agentKind)
  if (fresh?.authState === 'authenticated') toast.success(t('Signed in to {name}.', { name: label }))
  else if (isAgentMethod(method) && fresh?.authState === 'missing') throw stillSignedOut(label)
}

/** Says where the user has to continue: the agent's own method opens a page on the agent's machine. */
export const signInNote = ({ machine, workspaceIsClientDevice }: MachineHost, method: AuthMethod): string =>
  isAgentMethod(method) && !workspaceIsClientDevice
    ? t('Continue in the browser on {machine}…', { machine: machine.label })
    : t('Signing in…')

export async function signOut(host: MachineHost, status: AgentStatus): Promise<void> {
  const { kind: agentKind, label: name } = status
  await host.client.callProcedure('logoutAcpAgent', { agentKind, ...agentStatusEnvFields(status) })
  await rediscoverKind(host, agentKind)
  toast.success(t('Signed out of {name}.', { name }))
}

/**
 * Stores an agent's credentials on the host, as environment variables. An empty value removes the stored one.
 */
export async function saveCredentials(
  host: MachineHost,
  { kind, label: name }: AgentStatus,
  agentId: string,
  environment: Record<string, string>,
): Promise<void> {
  const { installed } = await host.client.callProcedure('setAcpRegistryAgentAuth', { agentId, environment })
  host.client.recordRegistryInstalls(installed, [agentId])
  const fresh = await refreshKind(host, kind)
  if (Object.values(environment).every((value) => value === ''))
    toast.success(t('The credentials of {name} were removed.', { name }))
  else if (fresh?.authState === 'missing') throw stillSignedOut(name)
  else toast.success(t('The credentials of {name} were saved.', { name }))
}

/**
 * Resolves to false if the agent has no sign-in command. A terminal that the user closed early resolves to
 * true, because the sign-in may have succeeded by then.
 */
function runLogin({ project }: MachineHost, status: AgentStatus, method: AuthMethod): Promise<boolean> {
  const { label, loginCommand: command } = status
  const env = method.type === 'terminal' ? method.env : undefined
  return new Promise((resolve) => {
    if (
      !command ||
      !runAgentLoginCommand({ label, command, env, project, status, onCommandComplete: () => resolve(true) })
    )
      resolve(false)
  })
}
