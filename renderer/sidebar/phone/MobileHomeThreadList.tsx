/*
 * Turns the sidebar model into a flat phone list, with a composer mounted below it. The filtered
 * threads are sorted, cut to a limit and drawn as rows, and an empty result is replaced by a
 * message that explains why nothing is listed. The composer gets the default draft project or,
 * failing that, a visible project that still holds unsent text.
 */
import { DeferredMobileHomeDraft } from '../../shell/deferred/deferredFeatures.ts'
import { CircleCheck, ListFilter, MessagesSquare } from 'lucide-react'
import { Suspense, useMemo } from 'react'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { t } from '../../frame/text/t.ts'
import { FirstProjectPrompt, useHasNoProjects } from '../../shell/firstRun/FirstProjectPrompt.tsx'
import { useAppStore } from '../../state/app/store.ts'
import { emptyDraft, isEmptyDraft } from '../../state/drafts/draftContent.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useLiveThreadIds } from '../../state/selectors/subAgents.ts'
import { ListRows, ListScroller } from '../lists/ListRows.tsx'
import {
  asksUser,
  FLAT_LIST_ID,
  selectVisibleEntries,
  singleThreadEntry,
  sortForSidebar,
} from '../model/listEntries.ts'
import { useListLimit } from '../model/useListEntries.ts'
import { type SidebarModel, useDefaultDraftProjectId, useSidebarModel } from '../model/useSidebarModel.ts'
import { SeeMoreRow } from '../rows/SidebarListRow.tsx'

/** A phone's first page: one row for each thread, above the composer for a new one. */
export function MobileHomeThreadList() {
  const model = useSidebarModel()
  const sortMode = usePanelStore((panels) => panels.threadSortMode)
  // The limit is read under this key and the same key goes to `SeeMoreRow`, so both must change
  // together. The done view has its own key and therefore doesn't share its limit with the
  // ordinary list.
  const limitKey = model.showDone ? `${FLAT_LIST_ID}:phone-done` : FLAT_LIST_ID
  const threads = useMemo(
    () => sortForSidebar(model.filteredThreads, sortMode),
    [model.filteredThreads, sortMode],
  )
  const liveIds = useLiveThreadIds(threads)
  // The predicate singles out threads that are live or wait for an answer, so that the limit can
  // treat them differently from idle ones.
  const { visible, hiddenCount } = selectVisibleEntries(
    threads,
    useListLimit(limitKey),
    (thread) => liveIds.has(thread.id) || asksUser(thread),
  )
  const draftProjectId = useDefaultDraftProjectId(model)
  const unsentProjectId = useUnsentDraftProjectId(model)
  return (
    <>
      {threads.length === 0 ? (
        <div role="status" className="min-h-0 flex-1">
          <ThreadListEmptyState {...model} />
        </div>
      ) : (
        <ListScroller>
          <div className="pb-20 text-base">
            <ListRows
              listId={FLAT_LIST_ID}
              rows={[...visible].map((thread, index) => singleThreadEntry(thread, index, 'phone', true))}
            />
            {hiddenCount > 0 && <SeeMoreRow limitKey={limitKey} />}
          </div>
        </ListScroller>
      )}
      <Suspense>
        <DeferredMobileHomeDraft projectId={draftProjectId ?? unsentProjectId} />
      </Suspense>
    </>
  )
}

/**
 * Returns a project with unsent text, for which the page then shows the composer. While the project's host is
 * unreachable, the user couldn't find the text otherwise.
 */
function useUnsentDraftProjectId({ visibleProjects }: SidebarModel): string | undefined {
  // Only the id leaves the selector. Returning the filtered array would give the store a new
  // reference on each run and cause needless renders.
  return useAppStore(({ draftContents, lastDraftProjectId }) => {
    // A project without a stored draft is compared as `emptyDraft`, so it doesn't count as unsent.
    const unsent = visibleProjects.filter(({ id }) => !isEmptyDraft(draftContents[id] ?? emptyDraft))
    // With unsent text in b and c, a last draft in c gives c, while a last draft in a gives b, the
    // first match. Without unsent text the result is undefined.
    return (unsent.find(({ id }) => id === lastDraftProjectId) ?? unsent[0])?.id
  })
}

/**
 * The order of the checks matters: a filter or finished threads explain an empty list better than
 * the general messages, so those come last.
 */
function ThreadListEmptyState({ showDone, activeProjectFilter, doneThreadCount }: SidebarModel) {
  const hasNoProjects = useHasNoProjects()
  // Doubles as the flag for an active filter: without one it is falsy, and the check after the
  // done view falls through.
  const filterHint = activeProjectFilter && t('Choose other projects in the filter.')
  if (showDone) return <EmptyState icon={CircleCheck} title={t('No done threads')} description={filterHint} />
  if (filterHint)
    return <EmptyState icon={ListFilter} title={t('No threads match the filter')} description={filterHint} />
  if (doneThreadCount > 0)
    return (
      <EmptyState
        icon={CircleCheck}
        title={t('Everything is done')}
        description={t('The filter shows the done threads.')}
      />
    )
  if (hasNoProjects) return <FirstProjectPrompt />
  return (
    <EmptyState
      icon={MessagesSquare}
      title={t('No threads yet')}
      description={t('Write below to start one.')}
    />
  )
}
