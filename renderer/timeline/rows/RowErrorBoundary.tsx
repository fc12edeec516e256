import type { ReactNode } from 'react'
import { FallbackBoundary } from '../../frame/controls/FallbackBoundary.tsx'
import { useAppStore } from '../../state/app/store.ts'
import { entryItemIds, type TimelineEntry } from '../../state/conversation/projection/timelineEntries.ts'
import { useRuntimeItems } from '../useRuntimeItem.ts'
import { itemPlainText } from './itemPlainText.ts'

type Props = { threadId: string; entry: TimelineEntry }

/**
 * Shows the text of a row that fails to render, because agents may send anything. Tries again when its item
 * is complete.
 */
export function RowErrorBoundary({ threadId, entry, children }: Props & { children: ReactNode }) {
  const lastId = entryItemIds(entry).at(-1)!
  const isDone = useAppStore(
    (state) => state.runtimeItemsByIdByThread[threadId]?.[lastId]?.state === 'completed',
  )
  return (
    <FallbackBoundary resetKey={isDone} fallback={<PlainRow threadId={threadId} entry={entry} />}>
      {children}
    </FallbackBoundary>
  )
}

function PlainRow({ threadId, entry }: Props) {
  const items = useRuntimeItems(threadId, entryItemIds(entry))
  return <p className="wrap-anywhere whitespace-pre-wrap">{items.map(itemPlainText).join('\n')}</p>
}
