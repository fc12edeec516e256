/*
 * Tells the reader where a thread came from. A normal fork gets a strip that opens its source, and
 * a dividing line after the last copied item. A thread that was moved from another machine has a
 * `transfer` record in `forkedFrom`; it gets no strip, and in place of the dividing line a
 * sentence that names the machines and, if recorded, the agent that continued.
 */
import { GitFork, MoveRight } from 'lucide-react'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { localEnvironmentLabel, stripDesktopLabelPrefix } from '../../projects/machines/machineLabels.ts'
import { remoteServerConnectionKey } from '../../remote/servers/remoteServerConnectionKey.ts'
import { useRemoteServersStore } from '../../remote/servers/store.ts'
import { useAppStore } from '../../state/app/store.ts'
import { threadsById, useThread } from '../../state/selectors/records.ts'
import { openForkSource } from '../../threads/actions/openForkSource.ts'
import { firstText } from '../../state/conversation/items/payload.ts'
import { LINE, LineIcon, StatementRow } from './RowLine.tsx'
import { useAgentOfKind } from './useAgentOfKind.ts'

/** Shows the thread that a fork came from, and opens it. */
export function ForkSourceStrip({ threadId }: { threadId: string }) {
  const thread = useThread(threadId)
  // A moved thread is described by `ThreadTransferRow` instead.
  if (!thread?.forkedFrom || thread.forkedFrom.transfer) return null
  const sourceTitle = firstText(thread.forkedFrom, 'title') ?? ''
  return (
    <div data-testid="thread-fork-source" className="mx-auto flex w-full max-w-conversation px-2 pt-1">
      <Button
        size="sm"
        variant="ghost"
        className="max-w-full font-normal text-muted"
        onPress={() => void openForkSource(thread).catch(showFailure)}
      >
        <LineIcon icon={GitFork} />
        <span className="truncate">{t('Forked from {sourceTitle}', { sourceTitle })}</span>
      </Button>
    </div>
  )
}

/** Marks where a fork begins: below the last message or step that was copied from its source thread. */
export function ForkBoundaryRow({ threadId, itemIds }: { threadId: string; itemIds: readonly string[] }) {
  const fork = useAppStore((state) => threadsById(state.threads).get(threadId)?.forkedFrom)
  // Callers pass the ids of the items in one row, so only the row that contains the last copied
  // item draws the boundary. A fork without `throughItemId` has no boundary.
  if (!fork?.throughItemId || !itemIds.includes(fork.throughItemId)) return null
  if (fork.transfer) return <ThreadTransferRow threadId={threadId} />
  return (
    <div data-testid="thread-fork-boundary" className={`${LINE} mt-3`}>
      <span className="h-px flex-1 bg-border" />
      {t('The fork starts here')}
      <span className="h-px flex-1 bg-border" />
    </div>
  )
}

export function ThreadTransferRow({ threadId }: { threadId: string }) {
  const thread = useThread(threadId)
  const servers = useRemoteServersStore((state) => state.servers)
  const agent = useAgentOfKind(thread)(thread?.agentKind)
  const transfer = thread?.forkedFrom?.transfer
  // Comes after the hooks, which therefore have to accept a missing thread. `isRecord` is needed
  // because the fields of `transfer` are read without a known shape.
  if (!thread || !isRecord(transfer)) return null

  // The two machines are found by different keys: the source by its desktop id, the target by the
  // connection key that the thread itself stores.
  const source = servers.find(({ desktopId }) => desktopId === transfer.sourceHostId)
  const target = servers.find((server) => remoteServerConnectionKey(server) === thread.remoteServerId)
  // A server in the list gives its current label. Otherwise the name saved with the transfer is
  // used, or an empty string.
  const sourceHost = source
    ? stripDesktopLabelPrefix(source.label)
    : (firstText(transfer, 'sourceHostLabel') ?? '')
  // Used only if no server matches the target. A thread with a remote id takes the name saved with
  // the transfer, which may be absent; a thread without one is on this machine and takes its
  // label.
  const unpaired = thread.remoteServerId
    ? firstText(transfer, 'targetHostLabel')
    : localEnvironmentLabel({ kind: 'native' })
  const targetHost = target ? stripDesktopLabelPrefix(target.label) : unpaired
  // With a saved source label of "Studio" and no name for the target, the row reads "Moved from
  // Studio".
  const moved = targetHost
    ? t('Moved from {sourceHost} to {targetHost}', { sourceHost, targetHost })
    : t('Moved from {sourceHost}', { sourceHost })
  // Falls back to the raw kind, so the sentence names an agent even if its record isn't found.
  const agentLabel = agent?.label ?? thread.agentKind
  return (
    <StatementRow icon={MoveRight} data-testid="thread-transfer-row">
      {transfer.fromAgentKind ? t('{moved} · continued by {agentLabel}', { moved, agentLabel }) : moved}
    </StatementRow>
  )
}
