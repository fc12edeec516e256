/*
 * Shows an agent's start failure in a dock, with a button that checks the agent again. The
 * component holds only whether a check is running. It doesn't hide itself when there is no
 * failure, so the parent must render it only for an agent that has one.
 */
import { RefreshCw, TriangleAlert } from 'lucide-react'
import { useState } from 'react'
import { refreshAgentStatusOn } from '../../agents/statuses/detectAgents.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { ThreadDock, ThreadDockBody } from '../../thread-pane/docks/kit/ThreadDock.tsx'
import { ThreadDockHeader } from '../../thread-pane/docks/kit/ThreadDockHeader.tsx'
import { ThreadDockIconButton } from '../../thread-pane/docks/kit/ThreadDockIconButton.tsx'

/**
 * `DraftNotices` passes the project's `remoteServerId` as `hostId`, so it's undefined for a
 * project that isn't on a paired host.
 */
type Props = { agent: AgentStatus; hostId: string | undefined }

/** Shows why the agent couldn't be started to read its capabilities, in the agent's own words. */
export function AgentFailureNotice({ agent, hostId }: Props) {
  const [isChecking, setChecking] = useState(false)
  const { label, startFailure } = agent

  // The result of the check isn't used here, so a changed status has to arrive as a new `agent`
  // prop. `finally` follows `catch`, so the button also works again after a failed check.
  function checkAgain(): void {
    setChecking(true)
    refreshAgentStatusOn(agent, hostId)
      .catch(showFailure)
      .finally(() => setChecking(false))
  }

  const title = t("{label} didn't answer, so threads can't use it:", { label })
  return (
    <ThreadDock ariaLabel={title}>
      <ThreadDockHeader
        icon={TriangleAlert}
        iconClassName="text-warning"
        title={title}
        actions={
          <ThreadDockIconButton
            label={t('Check {label} again', { label })}
            isDisabled={isChecking}
            isPending={isChecking}
            onPress={checkAgain}
          >
            <RefreshCw />
          </ThreadDockIconButton>
        }
      />
      <ThreadDockBody>
        <code className="block max-h-24 overflow-y-auto wrap-anywhere whitespace-pre-wrap text-muted select-text">
          {startFailure}
        </code>
      </ThreadDockBody>
    </ThreadDock>
  )
}
