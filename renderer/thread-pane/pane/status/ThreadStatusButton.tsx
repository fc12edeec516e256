/*
 * Shows a thread's agent and status as an icon button that opens a popover with the details. The
 * flags are read from the store once and shared by the label, the icon's tone and the status card,
 * so that the three agree.
 */
import { Popover } from '@heroui/react/popover'
import { AgentProviderIcon } from '../../../agents/icon/AgentProviderIcon.tsx'
import { threadIconTone } from '../../../agents/icon/threadIconTone.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { t } from '../../../frame/text/t.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { useThread } from '../../../state/selectors/records.ts'
import {
  useThreadHasActiveSubAgent,
  useThreadWorkingInBackground,
} from '../../../state/selectors/subAgents.ts'
import { HeaderIconButton } from './HeaderIconButton.tsx'
import { ImportedFromNotice } from './ImportedFromNotice.tsx'
import { ThreadStatusCard } from './ThreadStatusCard.tsx'
import { ThreadStatusLabel } from './ThreadStatusLabel.ts'

type Props = {
  threadId: string
  /**
   * Shown as long as the store has no thread with this id.
   */
  fallbackThread: Thread
  fallbackAgentKind: string
  agentLabel?: string | undefined
  agentIcon?: string | undefined
}

/** Reads the status itself, so that the pane around it doesn't re-render with it. */
export function ThreadStatusButton({
  threadId,
  fallbackThread,
  fallbackAgentKind,
  agentLabel,
  agentIcon,
}: Props) {
  const thread = useThread(threadId) ?? fallbackThread
  // These are hooks, so all of them have to run on every render, whatever the thread's state.
  const flags = {
    isConnecting: useAppStore((state) => state.connectingThreadIds[threadId] !== undefined),
    hasBackgroundActivity: useThreadHasActiveSubAgent(threadId),
    isWaitingForBackground: useThreadWorkingInBackground(threadId),
  }
  // Names both the button and the popover. Without an agent label, the fallback kind is used, not
  // the kind of the thread.
  const label = t('{agent}: {status}', {
    agent: agentLabel ?? fallbackAgentKind,
    status: ThreadStatusLabel(thread, t, flags),
  })
  // Only set for imported threads; the others get no notice below the card.
  const { importedFrom } = thread.config
  return (
    <Popover>
      <HeaderIconButton label={label}>
        <AgentProviderIcon
          kind={thread.agentKind}
          icon={agentIcon}
          fallbackLabel={agentLabel}
          tone={threadIconTone(thread, { ...flags, isWaiting: flags.isWaitingForBackground })}
          className="size-3.5"
        />
      </HeaderIconButton>
      <Popover.Content placement="bottom start" offset={8}>
        <Popover.Arrow />
        <Popover.Dialog aria-label={label} className="flex flex-col gap-2 p-3">
          <ThreadStatusCard thread={thread} {...flags} />
          {importedFrom && <ImportedFromNotice importedFrom={importedFrom} />}
        </Popover.Dialog>
      </Popover.Content>
    </Popover>
  )
}
