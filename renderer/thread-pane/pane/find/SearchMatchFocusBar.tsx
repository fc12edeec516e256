import { useEffect, useEffectEvent, useState } from 'react'
import { withoutMarkup, withoutUsersMarkup } from '../../../contracts/helpers/textMatches.ts'
import type { HostRuntimeItem } from '../../../contracts/records/threads/runtimeEvent.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { createConversationSearchMatchReaders } from '../../../shell/find/createConversationSearchMatchReaders.ts'
import { useChatFindStore } from '../../../shell/find/useChatFindStore.ts'
import {
  clearSearchMatchTarget,
  isSearchMatchTargetCurrent,
  useSearchMatchTargetStore,
  type SearchMatchTarget,
} from '../../../shell/find/useSearchMatchTargetStore.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { ensureThreadHistoryHydrated } from '../../../threads/history/hydration.ts'
import {
  loadRuntimeItemThroughHistory,
  readFocusedHistoryWindow,
} from '../../../threads/history/reachItem.ts'
import { selectTimelineEntries } from '../../../state/conversation/projection/selectTimelineEntries.ts'
import { entryItemIds } from '../../../state/conversation/projection/timelineEntries.ts'
import type { ScrollToIndex } from '../../../timeline/list/ConversationTimelineList.tsx'
import { nextFrame } from '../../../timeline/scroll/FrameChain.ts'
import { itemPlainText } from '../../../timeline/rows/itemPlainText.ts'
import { readRuntimeItem } from '../../../timeline/useRuntimeItem.ts'
import { matchedText } from './matchedText.ts'
import { SearchMatchFocusDialog } from './SearchMatchFocusDialog.tsx'

const LONGEST_SCROLL_MS = 3000
const wait = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms))

type Props = {
  threadId: string
  ready: boolean
  hiddenRuntimeItemId: string | undefined
  scrollToIndex: ScrollToIndex
}

/**
 * Scrolls to a search result. If it is far back in the history, shows it in a dialog with the
 * messages around it.
 */
export function SearchMatchFocusBar({ threadId, ready, hiddenRuntimeItemId, scrollToIndex }: Props) {
  const target = useSearchMatchTargetStore((state) =>
    state.target?.threadId === threadId ? state.target : null,
  )
  const [focus, setFocus] = useState<{ target: SearchMatchTarget; items: HostRuntimeItem[] }>()

  const scrollToItem = useEffectEvent(async (itemId: string) => {
    const entries = selectTimelineEntries(useAppStore.getState(), threadId, hiddenRuntimeItemId)
    const index = entries.findIndex((entry) => entryItemIds(entry).includes(itemId))
    await Promise.race([scrollToIndex(index, { align: 'center' }), wait(LONGEST_SCROLL_MS)])
    return index >= 0
  })

  useEffect(() => {
    if (!target || !ready) return undefined
    const abort = new AbortController()
    const isCurrent = () => !abort.signal.aborted && isSearchMatchTargetCurrent(target)
    void reachMatch(target, isCurrent, abort.signal, (itemId) => scrollToItem(itemId))
      .catch(() => false)
      .then((outcome) => {
        if (abort.signal.aborted) return
        if (Array.isArray(outcome)) return setFocus({ target, items: outcome })
        if (outcome) markMatch(target)
        else if (isCurrent()) toast.warning(t("The match couldn't be found in this conversation."))
        clearSearchMatchTarget(target)
      })
    return () => abort.abort()
  }, [target, ready])

  if (!target) return null
  const leave = () => clearSearchMatchTarget(target)
  if (focus?.target === target)
    return <SearchMatchFocusDialog {...target} items={focus.items} onReturn={leave} />
  return (
    <div
      role="status"
      className="absolute inset-x-0 top-0 z-20 flex h-toolbar items-center justify-center gap-2 bg-content text-xs text-muted"
    >
      {t('Looking for the match…')}
      <Button size="sm" variant="ghost" onPress={leave}>
        {t('Cancel')}
      </Button>
    </div>
  )
}

/**
 * Scrolls to a message that was found by search. Returns true if the list now shows it, false if it can't be
 * found, or the messages to show in a dialog because the list doesn't contain them.
 */
async function reachMatch(
  { threadId, itemId }: SearchMatchTarget,
  isCurrent: () => boolean,
  signal: AbortSignal,
  scrollToItem: (itemId: string) => Promise<boolean>,
): Promise<boolean | HostRuntimeItem[]> {
  await ensureThreadHistoryHydrated(threadId)
  const loaded = readRuntimeItem(threadId, itemId)
  // The list has no rows for the messages of sub-agents, so these messages are read separately.
  if (!loaded || loaded.parentItemId) {
    const readers = createConversationSearchMatchReaders(threadId, itemId)
    const found = await readFocusedHistoryWindow(threadId, itemId, isCurrent, signal, readers)
    if (found.kind === 'focused') return found.items
    if (found.kind === 'unavailable' || !(await loadRuntimeItemThroughHistory(threadId, itemId, isCurrent)))
      return false
  }
  // Scroll twice: after the first time, the rows around the item are measured, which may move it.
  for (let pass = 0; pass < 2; pass++) {
    await nextFrame()
    if (!isCurrent() || !(await scrollToItem(itemId))) return false
  }
  return isCurrent()
}

function markMatch({ threadId, itemId, query = '' }: SearchMatchTarget): void {
  const item = readRuntimeItem(threadId, itemId)
  const shown = item?.type === 'user_message' ? withoutUsersMarkup : withoutMarkup
  const found = matchedText(shown(item ? itemPlainText(item) : ''), query)
  if (found) useChatFindStore.getState().showFound(threadId, itemId, found)
  // There is no text to highlight. Close the find bar, because the highlights of an earlier search would be
  // mistaken for the match.
  else useChatFindStore.getState().close()
}
