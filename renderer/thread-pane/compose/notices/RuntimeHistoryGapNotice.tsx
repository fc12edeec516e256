/*
 * Shows that part of a thread's history couldn't be stored or read, and lets the user respond. The
 * hook subscribes to the runtime notices and filters out dismissed ones, and the entry it returns
 * is what the component renders. Pressing the action button asks the host to acknowledge the gap
 * or check the history, and problems are reported as toasts. Dismissals are kept in memory for
 * each thread, outside the component, so they outlast its unmounting.
 */
import { X } from 'lucide-react'
import { useState, useSyncExternalStore } from 'react'
import { create } from 'zustand'
import { canonicalJson } from '../../../contracts/helpers/canonicalJson.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { formatBytes } from '../../../frame/util/formatBytes.ts'
import { acceptsRuntimeHistoryNotices } from '../../../runtime/connections/hostFlags.ts'
import {
  readThreadRuntimeNotice,
  type RuntimeNotice,
  subscribeThreadRuntimeNotices,
  type ThreadRuntimeNotice,
} from '../../../runtime/history/runtimeNotices.ts'
import { ThreadDockIconButton } from '../../docks/kit/ThreadDockIconButton.tsx'
import { acknowledgeThreadHistoryGap, reviewThreadHistory } from './acknowledgeThreadHistoryGap.ts'
import { ComposerNotice } from './ComposerNotice.tsx'

const useHistoryNoticeDismissStore = create<{
  dismissedByThreadId: Record<string, string>
  dismiss: (threadId: string, notice: RuntimeNotice) => void
}>()((set) => ({
  dismissedByThreadId: {},
  // Stores the notice's content rather than a flag, so a dismissal covers just that content. A
  // thread has one entry, which a later dismissal replaces.
  dismiss: (threadId, notice) =>
    set((state) => ({
      dismissedByThreadId: { ...state.dismissedByThreadId, [threadId]: canonicalJson(notice) },
    })),
}))

/**
 * Returns the notice about the thread's history, unless the user has dismissed it. Notices that need an
 * answer can't be dismissed.
 */
export function useRuntimeHistoryGapEntry(threadId: string): ThreadRuntimeNotice | undefined {
  // React compares snapshots by identity, so the read has to return the same object until the
  // notice changes. A new object for each call would make it render endlessly.
  const entry = useSyncExternalStore(subscribeThreadRuntimeNotices, () => readThreadRuntimeNotice(threadId))
  const dismissed = useHistoryNoticeDismissStore((state) => state.dismissedByThreadId[threadId])
  // Compares by content, so an equal notice in a new object stays dismissed, while one whose
  // `refusedEvents` rose from 3 to 5 appears again.
  const isNews = entry?.notice && canonicalJson(entry.notice) !== dismissed
  return entry?.gap || entry?.needsReview || isNews ? entry : undefined
}

export function RuntimeHistoryGapNotice({
  threadId,
  entry,
}: {
  threadId: string
  entry: ThreadRuntimeNotice
}) {
  const { gap, notice, needsReview } = entry
  const [isRunning, setIsRunning] = useState(false)

  async function run() {
    // Disables the button until the host has answered, so that a second press can't start another
    // request meanwhile.
    setIsRunning(true)
    const outcome = await (gap ? acknowledgeThreadHistoryGap(threadId) : reviewThreadHistory(threadId))
    setIsRunning(false)
    if (outcome === 'stale')
      toast.warning(t('More of the history has been lost since then. Read the notice again.'))
    if (outcome === 'uncertain') toast.warning(t("The host's answer was lost. Try again."))
    if (outcome === 'failed') toast.danger(t("The host couldn't check the history."))
  }

  // A review is offered just if the host accepts such requests. Otherwise the notice appears
  // without a button.
  const hasAction = gap !== null || (needsReview && acceptsRuntimeHistoryNotices(entry))
  return (
    <ComposerNotice
      message={noticeText(entry)}
      action={
        hasAction && (
          <Button size="sm" variant="ghost" isDisabled={isRunning} onPress={() => void run()}>
            {gap ? t('Acknowledge') : t('Check the history')}
          </Button>
        )
      }
      dismissButton={
        notice &&
        !gap &&
        !needsReview && (
          <ThreadDockIconButton
            label={t('Dismiss the notice')}
            onPress={() => useHistoryNoticeDismissStore.getState().dismiss(threadId, notice)}
          >
            <X />
          </ThreadDockIconButton>
        )
      }
    />
  )
}

function noticeText({ gap, notice, needsReview }: ThreadRuntimeNotice): string {
  if (needsReview) return t("The history couldn't be read. The host can check it.")
  // The gap's numbers take precedence over the notice's, and missing ones count as 0.
  const { refusedEvents = 0, refusedBytes = 0 } = gap ?? notice ?? {}
  return [
    t("{count, plural, one {# event} other {# events}} ({size}) of this thread couldn't be stored.", {
      count: refusedEvents,
      size: formatBytes(refusedBytes),
    }),
    gap
      ? t('Acknowledge the gap to continue with the remaining history.')
      : t('Part of the history may be missing.'),
  ].join(' ')
}
