import { RefreshCw, TriangleAlert } from 'lucide-react'
import { useState } from 'react'
import {
  agentAcpSignInMethod,
  agentLoginEnv,
  agentPrefersTerminalLogin,
  agentStatusEnvFields,
} from '../../agents/agentSignIn.ts'
import { resolveAgentStatusForPresentation } from '../../agents/presentationStatus.ts'
import { runAgentLoginCommand } from '../../agents/runs/runAgentLoginCommand.ts'
import { refreshAgentStatusOn } from '../../agents/statuses/detectAgents.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { callHost } from '../../runtime/bridge.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { useAppStore } from '../../state/app/store.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { threadsById } from '../../state/selectors/records.ts'
import { ThreadDock } from '../../thread-pane/docks/kit/ThreadDock.tsx'
import { ThreadDockHeader } from '../../thread-pane/docks/kit/ThreadDockHeader.tsx'
import { ThreadDockIconButton } from '../../thread-pane/docks/kit/ThreadDockIconButton.tsx'

type Props = {
  agentStatus: AgentStatus
  project?: Project
  threadId?: string
  multilineDescription?: boolean
  onAuthenticated?: () => void
}

export type SignInWay =
  | { kind: 'login'; command: string }
  | { kind: 'acp'; methodId: string; methodName: string }
  | { kind: 'settings' | 'elsewhere' }

export function AgentSignInNotice(props: Props) {
  const { agentStatus, project, multilineDescription } = props
  const { label } = agentStatus
  const way = chooseSignInWay(agentStatus, {
    isRemote: isRemoteHttpWebsocketTransport(),
    isOnThisDesktop: !project?.remoteServerId,
  })
  const [pending, setPending] = useState<'login' | 'refresh'>()

  function run(operation: 'login' | 'refresh', work: () => Promise<void>): void {
    setPending(operation)
    work()
      .catch((error: unknown) => toast.danger(translateErrorMessage(error)))
      .finally(() => setPending(undefined))
  }

  const title = t('Not signed in')
  const description = `${label}: ${describeWay(way, agentStatus)}`
  return (
    <ThreadDock ariaLabel={title}>
      <ThreadDockHeader
        icon={TriangleAlert}
        iconClassName="text-warning"
        title={title}
        stackedContent={multilineDescription}
        actions={
          <>
            {(way.kind === 'login' || way.kind === 'acp') && (
              <Button
                size="sm"
                variant="secondary"
                isDisabled={pending !== undefined}
                isPending={pending === 'login'}
                onPress={() => run('login', () => signIn(way, props))}
              >
                {t('Sign in')}
              </Button>
            )}
            {way.kind === 'settings' && (
              <Button
                size="sm"
                variant="secondary"
                onPress={() => usePanelStore.getState().openSettingsSection('agents')}
              >
                {t('Open settings')}
              </Button>
            )}
            <ThreadDockIconButton
              label={t('Check {label} again', { label })}
              isDisabled={pending !== undefined}
              isPending={pending === 'refresh'}
              onPress={() => run('refresh', () => checkAgain(props))}
            >
              <RefreshCw />
            </ThreadDockIconButton>
          </>
        }
      >
        <span
          title={description}
          className={`min-w-0 text-muted ${multilineDescription ? 'line-clamp-2' : 'truncate'}`}
        >
          {description}
        </span>
      </ThreadDockHeader>
    </ThreadDock>
  )
}

/** A sign-in opens a browser on the agent's machine, so only a window that sits there offers one. */
export function chooseSignInWay(
  status: AgentStatus,
  place: { isRemote: boolean; isOnThisDesktop: boolean },
): SignInWay {
  if (place.isRemote) return { kind: 'elsewhere' }
  const method = place.isOnThisDesktop ? agentAcpSignInMethod(status) : undefined
  if (status.loginCommand && (!method || agentPrefersTerminalLogin(status)))
    return { kind: 'login', command: status.loginCommand }
  if (method) return { kind: 'acp', methodId: method.id, methodName: method.name }
  return { kind: place.isOnThisDesktop ? 'settings' : 'elsewhere' }
}

function describeWay(way: SignInWay, status: AgentStatus): string {
  switch (way.kind) {
    case 'login':
      return t('Run {command} to sign in.', { command: status.loginCommandDisplay ?? way.command })
    case 'acp':
      return t('Sign in with {method}.', { method: way.methodName })
    case 'settings':
      return t('Sign in from the settings.')
    case 'elsewhere':
      return t('Sign in on the desktop that runs this agent.')
  }
}

async function signIn(
  way: Extract<SignInWay, { kind: 'login' | 'acp' }>,
  { agentStatus: status, project, onAuthenticated }: Props,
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
  await refreshAgentStatusOn(status, project?.remoteServerId)
  if (isSignedIn) toast.success(t('Signed in to {name}.', { name: label }))
}

async function checkAgain({ agentStatus, project, threadId, onAuthenticated }: Props): Promise<void> {
  const status = await refreshAgentStatusOn(agentStatus, project?.remoteServerId)
  if (!status) return
  const thread = threadsById(useAppStore.getState().threads).get(threadId ?? '')
  const mode = thread?.presentationMode ?? status.capabilities.presentationMode
  if (resolveAgentStatusForPresentation(status, mode, thread?.sessionRef).authState === 'authenticated')
    onAuthenticated?.()
}
