/*
 * Shows the steps of one sub-agent run on a phone, or a message in place of them. The panel store
 * names the thread and the parent item; the page waits for the thread's record, then searches for
 * the item, and shows the steps only once that search has found it. While the record is missing,
 * the ID decides whether a remote desktop's connection or the managed host's catalog explains the
 * wait. Dead ends share one message, which has a Retry button where another try is possible.
 */
import { useEffect, useState } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { CenteredLoader } from '../../frame/controls/CenteredLoader.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { t } from '../../frame/text/t.ts'
import { isManagedRootHost } from '../../remote/catalog/managedHost.ts'
import { retryManagedRootCatalog } from '../../remote/catalog/managedRoot.ts'
import { ManagedRootCatalogStatusNotice } from '../../remote/catalog/ManagedRootCatalogStatusNotice.tsx'
import { useRemoteServersStore } from '../../remote/servers/store.ts'
import { parseRemoteEntityId } from '../../runtime/values/remoteIds.ts'
import { useAppStore } from '../../state/app/store.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { selectFocusedPaneId } from '../../state/selectors/panes.ts'
import { useThread } from '../../state/selectors/records.ts'
import { SubAgentOverlay } from '../../thread-pane/sub-agents/SubAgentOverlay.tsx'
import { SubAgentPageBar } from '../../thread-pane/sub-agents/SubAgentPageBar.tsx'
import { useSubAgentSearch } from './useSubAgentSearch.ts'

/**
 * A phone's page with the steps of a sub-agent. After a reload, the thread and the call that started the
 * sub-agent may not be loaded yet.
 */
export function SubAgentUtilityPage() {
  const context = usePanelStore((state) => state.subAgentPanelContext)
  const threadId = context?.threadId
  const hasParent = useThread(threadId) !== undefined
  // Part of the key of Run. Going from 0 to 1 remounts Run, so that its search starts again with
  // fresh state.
  const [attempt, setAttempt] = useState(0)

  // Focuses the thread once its record exists. The focused pane is read from the store without
  // subscribing, so a later change of focus doesn't run this again and pull the user back.
  useEffect(() => {
    const app = useAppStore.getState()
    if (threadId && hasParent && selectFocusedPaneId(app) !== threadId) app.openThread(threadId)
  }, [threadId, hasParent])
  // The cleanup keeps the ID it was created with: a change from thread A to B closes A's
  // sub-agent, and unmounting closes the current one.
  useEffect(() => (threadId ? () => useAppStore.getState().closeSubAgent(threadId) : undefined), [threadId])

  if (!context) return <UtilityPageMessage />
  return (
    <div className="flex h-full flex-col">
      <SubAgentPageBar threadId={context.threadId} />
      <div className="relative min-h-0 flex-1">
        {hasParent ? (
          <Run
            key={`${context.threadId}:${context.parentItemId}:${attempt}`}
            threadId={context.threadId}
            parentItemId={context.parentItemId}
            onRetry={() => setAttempt(attempt + 1)}
          />
        ) : (
          <MissingParent threadId={context.threadId} />
        )}
      </div>
    </div>
  )
}

function Run({ onRetry, ...run }: { threadId: string; parentItemId: string; onRetry: () => void }) {
  const search = useSubAgentSearch(run.threadId, run.parentItemId)
  if (search === 'found') return <SubAgentOverlay {...run} />
  if (search === 'searching') return <CenteredLoader />
  // Only a failed search offers Retry. Any other result that reaches this line shows the plain
  // message.
  return <UtilityPageMessage onRetry={search === 'failed' ? onRetry : undefined} />
}

function MissingParent({ threadId }: { threadId: string }) {
  const remote = parseRemoteEntityId(threadId, 'thread')
  const status = useRemoteServersStore(({ runtime }) => remote && runtime[remote.desktopId]?.status)
  if (remote) {
    // A desktop without a runtime entry counts as still connecting, so no error shows before its
    // first status.
    if (status === undefined || status === 'connecting') return <CenteredLoader />
    const { openRemoteThread } = useRemoteServersStore.getState()
    return (
      <UtilityPageMessage
        message={status === 'online' ? undefined : t('Offline')}
        onRetry={() => ignoreFailure(openRemoteThread(remote.desktopId, remote.remoteId, { quiet: true }))}
      />
    )
  }
  if (!isManagedRootHost()) return <UtilityPageMessage />
  return (
    <ManagedRootCatalogStatusNotice fallback={<UtilityPageMessage onRetry={retryManagedRootCatalog} />} />
  )
}

function UtilityPageMessage({
  message,
  onRetry,
}: {
  message?: string | undefined
  onRetry?: (() => void) | undefined
}) {
  return (
    <EmptyState title={message ?? t("This can't be shown right now.")}>
      {onRetry && (
        <Button size="sm" variant="secondary" onPress={() => onRetry()}>
          {t('Retry')}
        </Button>
      )}
    </EmptyState>
  )
}
