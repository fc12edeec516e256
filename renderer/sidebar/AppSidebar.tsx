/*
 * Lays out the thread sidebar: the narrow rail when collapsed, the lists of threads, and a footer
 * that differs between compact and wide layouts. `AppSidebar` works out the layout and whether its
 * content is visible, and passes the latter down through `PanelVisibleContext`. `ThreadLists` then
 * chooses one list, or a notice if there are no projects. Separately, `useUnfoldShown` writes to
 * the sidebar's UI store when the active project or worktree changes, so that the sections around
 * the opened thread are expanded.
 */
import { Suspense, use, useEffect } from 'react'
import { DeferredSidebarUsageRail } from '../shell/deferred/deferredFeatures.ts'
import { t } from '../frame/text/t.ts'
import { ManagedRootCatalogStatusNotice } from '../remote/catalog/ManagedRootCatalogStatusNotice.tsx'
import { useCompactLayout } from '../runtime/values/viewport.ts'
import { PanelVisibleContext } from '../shell/chrome/panelContexts.ts'
import { useSidebarCollapse } from '../shell/frame/useSidebarCollapse.ts'
import { useAppStore } from '../state/app/store.ts'
import { threadWorktreeKey } from '../state/git/prKeys.ts'
import { usePanelStore } from '../state/panels/usePanelStore.ts'
import { selectActiveProjectId, useActiveWorktreePath } from '../state/selectors/panes.ts'
import { useHiddenWorkspaceProjectIds } from '../state/selectors/workspaces.ts'
import { shownPanes } from '../state/view/viewPanes.ts'
import { FirstProjectPrompt } from '../shell/firstRun/FirstProjectPrompt.tsx'
import { SidebarFooter } from './footer/SidebarFooter.tsx'
import { FlatThreadList } from './lists/FlatThreadList.tsx'
import { moveThroughRows } from './lists/moveThroughRows.ts'
import { ProjectSections } from './lists/ProjectSections.tsx'
import { useWorkspaceProjects } from './model/useSidebarModel.ts'
import { MobileHomeActions } from './phone/MobileHomeActions.tsx'
import { MobileHomeThreadList } from './phone/MobileHomeThreadList.tsx'
import { SidebarRail } from './rail/SidebarRail.tsx'
import { useSidebarUiStore } from './useSidebarUiStore.ts'

/**
 * When the sidebar is collapsed to a narrow bar, the lists stay mounted behind it, so that they reappear at
 * once and at the same scroll position.
 */
export function AppSidebar() {
  // The compact layout has no rail, so it overrides a stored collapse: with `collapse.isCollapsed`
  // true and `isCompact` true, `isCollapsed` is false and the full list is shown.
  const isCompact = useCompactLayout()
  const collapse = useSidebarCollapse()
  const isCollapsed = collapse.isCollapsed && !isCompact
  // Combines the visibility given from outside with the sidebar's own. The lists stay mounted when
  // collapsed, so this value is how components below can tell that they are out of sight.
  const isVisible = use(PanelVisibleContext) && !isCollapsed
  useUnfoldShown()
  return (
    <nav aria-label={t('Threads')} className="quorvane-main-sidebar relative h-full">
      {isCollapsed && <SidebarRail onExpand={collapse.expand} />}
      <PanelVisibleContext value={isVisible}>
        <div
          className={`flex h-full min-w-60 flex-col ${isCollapsed ? 'invisible' : ''}`}
          onKeyDown={moveThroughRows}
        >
          <ThreadLists isCompact={isCompact} />
          <Suspense>{!isCompact && !isCollapsed && <DeferredSidebarUsageRail />}</Suspense>
          {isCompact ? <MobileHomeActions /> : <SidebarFooter />}
        </div>
      </PanelVisibleContext>
    </nav>
  )
}

/**
 * Chooses what fills the sidebar. Having no projects is handled first, so the lists below are
 * rendered only with at least one project.
 */
function ThreadLists({ isCompact }: { isCompact: boolean }) {
  const projects = useWorkspaceProjects()
  // Tells an empty workspace from an app without projects. If projects are hidden by the choice of
  // workspace, asking the user to add a first one would be misleading.
  const hasOthers = useHiddenWorkspaceProjectIds().size > 0
  const isFlat = usePanelStore((panels) => panels.threadListLayout === 'flat')
  if (projects.length === 0) {
    const fallback = hasOthers ? (
      <p className="text-muted">{t('This workspace has no projects.')}</p>
    ) : (
      <FirstProjectPrompt />
    )
    return (
      <div className="grid flex-1 place-items-center p-4 text-center">
        <ManagedRootCatalogStatusNotice fallback={fallback} />
      </div>
    )
  }
  // Comes before the check of `isFlat`, so the chosen list layout has no effect in the compact
  // layout.
  if (isCompact) return <MobileHomeThreadList />
  return isFlat ? <FlatThreadList /> : <ProjectSections projects={projects} />
}

/** Expands the project and the worktree of what the user opens. Doesn't collapse the others. */
function useUnfoldShown(): void {
  const projectId = useAppStore(selectActiveProjectId)
  const worktreePath = useActiveWorktreePath()
  // Depends on the project's id alone, so a user can collapse the active project again and it
  // stays so until another project becomes active.
  useEffect(() => {
    if (projectId) useSidebarUiStore.getState().setProjectCollapsed(projectId, false)
  }, [projectId])
  // Reads the store inside the effect instead of subscribing, because changes to threads mustn't
  // expand a worktree that the user has collapsed. Moving between two threads of one worktree
  // leaves the path as it is, so that doesn't expand it either.
  useEffect(() => {
    const { view, threads } = useAppStore.getState()
    const panes = shownPanes(view)
    // Threads outside the shown panes can share this worktree path, so the thread must match on
    // both.
    const thread = threads.find((each) => each.worktreePath === worktreePath && panes.includes(each.id))
    // Undefined if no shown thread matches, and then nothing is expanded.
    const key = thread && threadWorktreeKey(thread)
    if (key) useSidebarUiStore.getState().setWorktreeCollapsed(key, false)
  }, [worktreePath])
}
