import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { t } from '../../../frame/text/t.ts'
import { useHasLasted } from '../../../frame/util/useHasLasted.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { reloadThreadHistory } from '../../../threads/history/hydration.ts'
import { ComposerNotice } from './ComposerNotice.tsx'
import { RemoteConnectionDock } from './RemoteConnectionDock.tsx'
import { RuntimeHistoryGapNotice, useRuntimeHistoryGapEntry } from './RuntimeHistoryGapNotice.tsx'
import { useIsHostAway } from './useIsHostAway.ts'

const HISTORY_PATIENCE_MS = 1500

/**
 * Shows one notice at a time. An unreachable host comes first, because it also keeps the history from
 * loading.
 */
export function ThreadNotice({ thread: { id, remoteServerId } }: { thread: Thread }) {
  const isHostAway = useIsHostAway(remoteServerId)
  // Don't report a failure at once. Right after a start, connections may replace each other. Reads then fail,
  // but are repeated as soon as the new connection is ready.
  const hasHistoryFailed = useHasLasted(
    useAppStore((state) => state.runtimeHydrationStatus[id] === 'failed'),
    HISTORY_PATIENCE_MS,
  )
  const gapEntry = useRuntimeHistoryGapEntry(id)
  if (isHostAway) return <RemoteConnectionDock connectionKey={remoteServerId} />
  if (gapEntry && (gapEntry.gap || gapEntry.needsReview || !hasHistoryFailed)) {
    return <RuntimeHistoryGapNotice threadId={id} entry={gapEntry} />
  }
  return hasHistoryFailed && <HistoryHydrationFailedNotice threadId={id} />
}

function HistoryHydrationFailedNotice({ threadId }: { threadId: string }) {
  return (
    <ComposerNotice
      message={t("The history couldn't be read.")}
      isExpandable={false}
      action={
        // Ignore a failure, because this notice then reappears.
        <Button size="sm" variant="ghost" onPress={() => ignoreFailure(reloadThreadHistory(threadId))}>
          {t('Try again')}
        </Button>
      }
    />
  )
}
