import { useEffect } from 'react'
import { create } from 'zustand'
import { useExperimentsStore } from '../../app/useExperimentsStore.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { useAppStore } from '../../app/store.ts'
import { useThreadWindowsStore } from '../../app/threadWindows.ts'
import { isPanelTabShown } from '../../panels/isPanelTabShown.ts'
import { usePanelStore } from '../../panels/usePanelStore.ts'
import { threadsById } from '../../selectors/records.ts'
import { shownPanes } from '../../view/viewPanes.ts'
import { useShellTabStore } from '../../../terminal/shell/useShellTabStore.ts'

type Checkout = { projectId: string | null; worktreePath?: string | null | undefined }

/**
 * The worktrees of all list rows that are mounted. Rows register themselves, so this is correct for every
 * layout, filter and limit of the lists.
 */
const rowsStore = create<{ rows: readonly Checkout[] }>()(() => ({ rows: [] }))

/** Keeps the worktree's git state up to date while the component is mounted. */
export function useShowWorktree(projectId: string, worktreePath: string | undefined): void {
  useEffect(() => {
    if (!worktreePath) return undefined
    const row = { projectId, worktreePath }
    rowsStore.setState(({ rows }) => ({ rows: [...rows, row] }))
    return () => rowsStore.setState(({ rows }) => ({ rows: rows.filter((each) => each !== row) }))
  }, [projectId, worktreePath])
}

/**
 * Returns the worktrees of a project that are visible anywhere, sorted. Only these are watched and polled.
 */
export function sidebarVisibleWorktreePaths(projectId: string): string[] {
  const checkouts = [...rowsStore.getState().rows, ...openThreads(), ...openPanels()]
  const paths = checkouts.flatMap((each) => (each.projectId === projectId && each.worktreePath) || [])
  return [...new Set(paths)].sort()
}

/**
 * Calls the listener when the visible worktrees may have changed. Doesn't notice when threads or panes
 * change, so the caller must also subscribe to the application store.
 */
export function subscribeVisibleWorktrees(listener: () => void): () => void {
  const stops = [
    ...[rowsStore, usePanelStore, useThreadWindowsStore, useExperimentsStore, useSharedSettingsStore].map(
      (store) => store.subscribe(listener),
    ),
    // This store also changes with every output of a terminal, so only react to changes of these fields.
    useShellTabStore.subscribe((now, before) => {
      if (now.isOpen !== before.isOpen || now.activeWorktreePath !== before.activeWorktreePath) listener()
    }),
  ]
  return () => stops.forEach((stop) => stop())
}

/** Whether git review shows the checkout, with the line counts of its files. */
export function isShownInDetail(projectId: string, worktreePath?: string): boolean {
  const reviewed = reviewedCheckout()
  return reviewed?.projectId === projectId && (reviewed.worktreePath ?? undefined) === worktreePath
}

function openThreads(): Checkout[] {
  const { view, threads } = useAppStore.getState()
  const candidates = Object.values(useExperimentsStore.getState().experiments)
    .filter(
      ({ id, status }) => status === 'running' || (view.kind === 'experiment' && view.experimentId === id),
    )
    .flatMap((experiment) => experiment.candidates.map(({ threadId }) => threadId))
  const ids = [...shownPanes(view), ...useThreadWindowsStore.getState().ownWindowThreadIds, ...candidates]
  return ids.flatMap((id) => threadsById(threads).get(id) ?? [])
}

function openPanels(): Checkout[] {
  const panels = usePanelStore.getState()
  const { terminalPosition } = useSharedSettingsStore.getState()
  const { isOpen, activeProjectId, activeWorktreePath } = useShellTabStore.getState()
  const terminal = { projectId: activeProjectId, worktreePath: activeWorktreePath }
  return [
    reviewedCheckout(),
    isPanelTabShown(panels, terminalPosition, 'files') && panels.filesPanelContext,
    isOpen && isPanelTabShown(panels, terminalPosition, 'terminal') && terminal,
  ].flatMap((checkout) => checkout || [])
}

function reviewedCheckout(): Checkout | null {
  const panels = usePanelStore.getState()
  const isShown =
    panels.gitOverlayOpen ||
    panels.mobileUtilityPage === 'workspace' ||
    (panels.gitReviewAsPanel &&
      isPanelTabShown(panels, useSharedSettingsStore.getState().terminalPosition, 'git'))
  return isShown ? panels.gitReviewContext : null
}
