import { useEffect } from 'react'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { openDialogs } from '../../frame/controls/closedByBack.ts'
import { leavePage } from '../../frame/controls/leavePage.ts'
import { useCoarseInput, useCompactLayout } from '../../runtime/values/viewport.ts'
import { useAppStore } from '../../state/app/store.ts'
import { isDraftPaneId } from '../../state/drafts/draftPaneId.ts'
import { projectsById, threadsById } from '../../state/selectors/records.ts'
import { saveActiveGroupLayout } from '../../state/view/groupView.ts'
import { removePanes } from '../../state/view/viewPanes.ts'
import { homeView, isKnownView, type WorkspaceView } from '../../state/view/workspaceView.ts'
import { beginThreadNavigation } from '../../threads/actions/navigation/navigateToThread.ts'

const ENTRY_KEY = '__quorvaneView'

/**
 * A view in the browser's history. `at` is the entry's position, counted from the page's first entry.
 * Comparing two positions shows how far the user went back or forward.
 */
type Entry = { at: number; view: WorkspaceView }

/**
 * Lets the browser's back and forward buttons move between the views of a wide window. Phones and tablets
 * have their own history (`phone/pageHistory.ts`).
 */
export function useViewHistory(): void {
  const isCompact = useCompactLayout()
  const isCoarse = useCoarseInput()
  useEffect(() => (isCompact || isCoarse ? undefined : followViews()), [isCompact, isCoarse])
}

function followViews(): () => void {
  const { view } = useAppStore.getState()
  let shown: Entry = { view, at: readEntry()?.at ?? 0 }
  let isOwnStep = false
  writeEntry('replaceState', shown)

  function noteView(next: WorkspaceView): void {
    const before = shown.view
    // In the browser's history, a thread replaces the draft that was shown before it. That draft has usually
    // become the thread, so nobody wants to return to it.
    const isReplaced = nameOf(next) === nameOf(before) || (before.kind === 'draft' && next.kind === 'thread')
    shown = { view: next, at: isReplaced ? shown.at : shown.at + 1 }
    writeEntry(isReplaced ? 'replaceState' : 'pushState', shown)
  }

  function handleStep(): void {
    const entry = readEntry()
    if (isOwnStep || !entry) {
      isOwnStep = false
      return
    }
    let isTaken = false
    if (openDialogs.count() > 0) openDialogs.closeTop()
    else
      leavePage(() => {
        // Whether the browser is still at the history entry that the user went to. If not, the user was first
        // asked about unsaved changes, and the browser was sent back meanwhile. The view that opens now then
        // gets a new entry.
        isTaken = readEntry()?.at === entry.at
        const view = withoutMissing(entry.view)
        if (isTaken) shown = { ...entry, view }
        showView(view)
      })
    const returnBy = shown.at - entry.at
    if (isTaken || returnBy === 0) return
    isOwnStep = true
    history.go(returnBy)
  }

  const stop = useAppStore.subscribe((state, before) => {
    if (state.view !== before.view && state.view !== shown.view) noteView(state.view)
  })
  window.addEventListener('popstate', handleStep)
  return () => {
    stop()
    window.removeEventListener('popstate', handleStep)
  }
}

/** Identifies a view. The arrangement of its panes doesn't matter. */
function nameOf(view: WorkspaceView): string {
  if (view.kind !== 'thread') return JSON.stringify(view)
  return [...view.panes].sort().join(' ')
}

function showView(view: WorkspaceView): void {
  // Cancels a thread that is still opening, which would replace this view.
  beginThreadNavigation()
  useAppStore.setState((state) => ({ groupLayouts: saveActiveGroupLayout(state), view }))
}

function withoutMissing(view: WorkspaceView): WorkspaceView {
  const { threads, projects } = useAppStore.getState()
  if (view.kind === 'draft') return projectsById(projects).has(view.projectId) ? view : homeView
  if (view.kind !== 'thread') return view
  const missing = view.panes.filter((id) => !isDraftPaneId(id) && !threadsById(threads).has(id))
  return missing.length < view.panes.length ? removePanes(view, missing) : homeView
}

/** Reads the current entry of the browser's history. Returns undefined if other code has written it. */
function readEntry(): Entry | undefined {
  const entry: unknown = isRecord(history.state) ? history.state[ENTRY_KEY] : undefined
  if (!isRecord(entry) || typeof entry.at !== 'number' || !isRecord(entry.view)) return undefined
  const view = entry.view as WorkspaceView
  return isKnownView(view) ? { at: entry.at, view } : undefined
}

function writeEntry(how: 'pushState' | 'replaceState', entry: Entry): void {
  const others = isRecord(history.state) ? history.state : {}
  history[how]({ ...others, [ENTRY_KEY]: entry }, '')
}
