/*
 * Tells the user that an agent isn't signed in and offers the way to sign in that fits the agent
 * and the machine it runs on. The status is checked again on request and whenever focus returns
 * from another window or a terminal. Work that the user starts goes through one runner, which
 * tracks what is pending and reports errors, while automatic checks bypass it and stay silent.
 */
import { RefreshCw, TriangleAlert } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { resolveAgentStatusForPresentation } from '../../agents/presentationStatus.ts'
import { chooseSignInWay, signInAgent, type SignInWay } from '../../agents/runs/signInAgent.ts'
import { refreshAgentStatusOn } from '../../agents/statuses/detectAgents.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { isInTerminal } from '../../shell/commands/focusTargets.ts'
import { getThread } from '../../state/selectors/records.ts'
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

export function AgentSignInNotice(props: Props) {
  const { agentStatus, project, multilineDescription } = props
  const { label } = agentStatus
  // Depends on two separate facts: whether this interface runs in a browser, and whether the
  // project belongs to another host.
  const way = chooseSignInWay(agentStatus, {
    isRemote: isRemoteHttpWebsocketTransport(),
    isOnThisDesktop: !project?.remoteServerId,
  })
  const [pending, setPending] = useState<'login' | 'refresh'>()

  // Counts the attempts to sign in or to check the status. An abandoned sign-in in the browser never ends, so
  // only the newest attempt may change what is shown.
  const newest = useRef(0)
  // Example: a sign-in is attempt 1 and a later check is attempt 2. If attempt 1 fails afterwards,
  // its number no longer matches, so no error appears and the check stays pending. When attempt 2
  // ends, the sign-in button is enabled again.
  function run(operation: 'login' | 'refresh', work: () => Promise<void>): void {
    const own = (newest.current += 1)
    const isNewest = () => own === newest.current
    setPending(operation)
    work()
      .catch((error: unknown) => isNewest() && showFailure(error))
      .finally(() => isNewest() && setPending(undefined))
  }

  // The user may have signed in elsewhere, for instance in a terminal, or the agent's service may accept the
  // key again. So check whenever they come back from another window or from a terminal in this one. Ignore
  // errors, because nobody has asked for this.
  const lookAgain = useEffectEvent(() => {
    if (!document.hidden) ignoreFailure(refreshAgentStatusOn(agentStatus, project?.remoteServerId))
  })
  const isInDraft = !props.threadId
  // `lookAgain` is an effect event, so it sees the latest agent and project without being a
  // dependency. The listeners are replaced only when a draft becomes a thread or the reverse.
  useEffect(() => {
    // In a thread, the notice appears when the agent's service has just refused a message.
    if (isInDraft) lookAgain()
    // The controller itself serves as the listener options, because it has a `signal` property.
    // One `abort` then removes both listeners.
    const listening = new AbortController()
    window.addEventListener('focus', lookAgain, listening)
    // `focusout` bubbles, unlike `blur`, so one listener on the document is enough. Its target is
    // the element that loses focus, here the terminal.
    const lookAfterTerminal = ({ target }: FocusEvent) => isInTerminal(target as Element) && lookAgain()
    document.addEventListener('focusout', lookAfterTerminal, listening)
    return () => listening.abort()
  }, [isInDraft])

  const title = t('Not signed in')
  const description = `${label}: ${describeWay(way, agentStatus)}`
  // The sign-in button is disabled during any pending work, but the check isn't disabled by a
  // pending sign-in. That makes it the way out of a sign-in that never ends. For the kind
  // `elsewhere` there is only the check, as nothing can be done from here.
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
                onPress={() => run('login', () => signInAgent(way, props))}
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

/**
 * Has no default case, so TypeScript can report a new kind of sign-in that lacks a text. The
 * agent's display form of the command is preferred over the command itself.
 */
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

/**
 * Checks the status on request and calls `onAuthenticated` if the agent is now signed in. Errors
 * reach the caller, which shows them.
 */
async function checkAgain({ agentStatus, project, threadId, onAuthenticated }: Props): Promise<void> {
  const status = await refreshAgentStatusOn(agentStatus, project?.remoteServerId)
  if (!status) return
  const thread = getThread(threadId ?? '')
  // Whether an agent counts as signed in can depend on the presentation mode. An existing thread's
  // mode comes first, and a draft uses the one from the fresh status.
  const mode = thread?.presentationMode ?? status.capabilities.presentationMode
  if (resolveAgentStatusForPresentation(status, mode, thread?.sessionRef).authState === 'authenticated')
    onAuthenticated?.()
}
