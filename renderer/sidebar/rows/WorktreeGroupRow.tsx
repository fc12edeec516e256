/*
 * Draws the header above the threads that share a worktree, and the menu that belongs to it. Its
 * state sums up the threads: it is done when all of them are, and while folded it shows by icon
 * and mark what the hidden rows would show. Review and removal are defined once in the row and
 * handed to both the controls and the menu, so both ways do the same. Whether the group is folded
 * is kept in the sidebar store under the group's key.
 */
import { GitBranch, Trash2 } from 'lucide-react'
import { threadIconTone } from '../../agents/icon/threadIconTone.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { t } from '../../frame/text/t.ts'
import { gitReviewPanelKey, useGitReviewPanelState } from '../../git/useGitReviewActionStore.ts'
import { seenNow } from '../../runtime/connections/seenNow.ts'
import { isCompactLayout, useCompactLayout } from '../../runtime/values/viewport.ts'
import { useFocusedPaneId } from '../../state/selectors/panes.ts'
import { useLiveThreadIds } from '../../state/selectors/subAgents.ts'
import { navigateToThread } from '../../threads/actions/navigation/navigateToThread.ts'
import { openGitReview } from '../../threads/actions/panels/openGitReview.ts'
import { deleteWorktreeWithThreads } from '../../threads/actions/worktrees/deleteWorktreeWithThreads.ts'
import { asksUser, lastUpdateOf, type SidebarWorktreeGroup } from '../model/listEntries.ts'
import { SidebarButton } from '../SidebarButton.tsx'
import { useSidebarUiStore } from '../useSidebarUiStore.ts'
import { ProjectTag } from './ProjectTag.tsx'
import {
  DoneMark,
  doneText,
  FilesButton,
  GitControls,
  RemoveButton,
  TerminalButton,
  TimeSlot,
  WaitingMark,
} from './rowControls.tsx'
import { type MenuSurface, RowMenu, SEPARATOR, useRowMenu } from './rowMenu.tsx'
import {
  markAllDoneAction,
  newThreadInWorktreeAction,
  useRunActionSubmenu,
  useWorktreeGitSubmenu,
} from './submenus.tsx'
import { useSortableRow } from './useSortableRow.ts'

type Props = {
  group: SidebarWorktreeGroup
  project: Project
  entryIndex: number
  sortableGroup: string
  isTagged: boolean
}

/** The header of the threads that work in one worktree. */
export function WorktreeGroupRow({ group, project, entryIndex, sortableGroup, isTagged }: Props) {
  const { key, worktreePath, worktreeBranch: name, threads } = group
  // The file, terminal and git controls all receive this object, so they act on the same folder.
  const checkout = { projectId: project.id, worktreePath, name }
  const isCompact = useCompactLayout()
  const isCollapsed = useSidebarUiStore((ui) => ui.collapsedWorktrees[key] ?? false)
  // Read from the state of the worktree's review, so the loader also runs when a merge or pull was
  // started there and not from this row.
  const { isMerging, isPullingFromSource } = useGitReviewPanelState(
    gitReviewPanelKey(project.id, worktreePath),
  )
  const focusedId = useFocusedPaneId()
  // Also true for a group without threads, since `every` accepts an empty list.
  const isDone = threads.every(({ done }) => done)
  const menu = useRowMenu()
  // The header can be sorted among the entries of its list but takes no drops itself.
  const { ref, handleRef } = useSortableRow(
    `wt:${key}`,
    { type: 'worktree-group', projectId: project.id, worktreePath },
    { index: entryIndex, group: sortableGroup, takesDrops: false },
  )
  // Prefers the focused thread if it works in this worktree, and otherwise takes the first one.
  // The review is opened before the navigation. The composer isn't focused, which would bring up
  // the keyboard over the review.
  function review() {
    openGitReview(project.id, worktreePath)
    // On a phone, the review covers the whole page. Open one of the worktree's threads behind it.
    const thread = threads.find(({ id }) => id === focusedId) ?? threads[0]
    // Asks for the layout at the time of the click. This runs in an event handler, where the hook
    // can't be used.
    if (thread && isCompactLayout()) navigateToThread(thread.id, { focusComposer: false })
  }
  // `seenNow` is called on removal and not during render, so it reflects the moment the user asked
  // for it.
  const remove = () => void deleteWorktreeWithThreads(project.id, worktreePath, seenNow())
  // One element for both layouts: it ends the first line in a project's list and follows the tag
  // on the second line in a mixed list.
  const git = <GitControls {...checkout} onReview={review} />
  return (
    <>
      <div ref={ref} {...menu.handlers}>
        <SidebarButton
          liveText
          tooltipAlways
          handleRef={handleRef}
          icon={
            isCollapsed ? (
              <FoldedIcon group={group} isDone={isDone} />
            ) : (
              <GitBranch aria-hidden className="text-foreground" />
            )
          }
          label={<span className={doneText(isDone)}>{name}</span>}
          tooltip={t('Worktree {name}', { name })}
          isExpanded={!isCollapsed}
          onPress={() => useSidebarUiStore.getState().setWorktreeCollapsed(key, !isCollapsed)}
          suffix={
            <>
              {isCollapsed && threads.some(asksUser) && <WaitingMark />}
              {(isMerging || isPullingFromSource) && <PixelLoader size="xs" />}
              {!isCompact && <FilesButton {...checkout} />}
              {!isCompact && <TerminalButton {...checkout} />}
              {!isTagged && git}
              <TimeSlot iso={lastUpdateOf(threads)} hostKey={project.remoteServerId}>
                <RemoveButton deletes name={name} hostKey={project.remoteServerId} onClick={remove} />
              </TimeSlot>
            </>
          }
          secondLine={
            isTagged && (
              <>
                <ProjectTag project={project} />
                {git}
              </>
            )
          }
        />
      </div>
      {menu.surface && (
        <WorktreeMenu
          surface={menu.surface}
          group={group}
          project={project}
          onReview={review}
          onDelete={remove}
        />
      )}
    </>
  )
}

/** Shows the state of the threads in a collapsed group. */
function FoldedIcon({ group: { threads }, isDone }: Pick<Props, 'group'> & { isDone: boolean }) {
  // Fetches the live threads for the whole group in one call. A hook for each thread would have to
  // run inside the loop, where their number could change between renders.
  const liveIds = useLiveThreadIds(threads)
  // A set is enough, because the icon only asks whether a tone occurs at all. A finished thread
  // wins over a working one: with the tones working, working and finished, the icon gets the
  // accent colour. Tones such as attention don't colour it; the row has its own waiting mark.
  const tones = new Set(
    threads.map((thread) => threadIconTone(thread, { hasBackgroundActivity: liveIds.has(thread.id) })),
  )
  // Done wins over the tones, and the check comes after the hook so that the hook runs in both
  // cases.
  if (isDone) return <DoneMark />
  return (
    <GitBranch
      aria-hidden
      className={tones.has('finished') ? 'text-accent' : tones.has('working') ? 'text-success' : ''}
    />
  )
}

type MenuProps = Pick<Props, 'group' | 'project'> & {
  surface: MenuSurface
  onReview: () => void
  onDelete: () => unknown
}

/**
 * A component of its own that is mounted only while the menu is open, so the hooks for its
 * submenus don't run for each header in the list.
 */
function WorktreeMenu({ surface, group, project, onReview, onDelete }: MenuProps) {
  const { worktreePath, worktreeBranch, threads } = group
  const git = useWorktreeGitSubmenu(project.id, worktreePath, onReview)
  // Given the worktree's path, so the actions run there and not in the project's own folder.
  const runAction = useRunActionSubmenu(project, worktreePath)
  return (
    <RowMenu
      surface={surface}
      label={worktreeBranch}
      hostKey={project.remoteServerId}
      lines={[
        newThreadInWorktreeAction(project.id, worktreePath, worktreeBranch),
        git,
        markAllDoneAction(threads),
        runAction,
        SEPARATOR,
        {
          id: 'delete-worktree',
          label: t('Delete worktree'),
          icon: <Trash2 />,
          variant: 'danger',
          run: onDelete,
        },
      ]}
    />
  )
}
