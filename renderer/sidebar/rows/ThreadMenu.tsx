/*
 * Builds the context menu of a thread from three parts: lines for its checkout, lines for the
 * thread itself and lines that move it elsewhere. Two hooks prepare the first and last part, and
 * `ThreadMenu` joins them into one list for `RowMenu`. Membership in an experiment is checked
 * first, since it removes the lines that would change one thread apart from the others. The
 * actions read stores or send commands when they are chosen, while the conditions for showing them
 * are subscribed to and stay current as long as the menu is open.
 */
import {
  AppWindow,
  Archive,
  ArrowRightLeft,
  CircleCheck,
  FlaskConical,
  GitBranchPlus,
  GitFork,
  Group,
  Pencil,
  Power,
  Server,
  Star,
  Trash2,
  Ungroup,
} from 'lucide-react'
import { useExperimentsStore } from '../../state/app/useExperimentsStore.ts'
import { hasUncommitted } from '../../contracts/records/git/gitStatus.ts'
import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { useProjectGroup } from '../../projects/groups/useProjectGroups.ts'
import { hostAdapterFor } from '../../remote/adapters/hostAdapterFor.ts'
import { setThreadWorkspaceOnHost } from '../../remote/catalog/intents.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { useInstalledAgentStatuses } from '../../state/selectors/agentStatuses.ts'
import { useIsThreadShown, useThreadPaneCount } from '../../state/selectors/panes.ts'
import { canOpenThreadWindows, openThreadWindow } from '../../thread-pane/windows/threadWindows.ts'
import {
  archiveThreadCommand,
  toggleThreadDoneCommand,
  toggleThreadStarCommand,
} from '../../threads/actions/catalog/threadCommands.ts'
import { continueThreadInAgent } from '../../threads/actions/navigation/continueThreadInAgent.ts'
import { openGitReview } from '../../threads/actions/panels/openGitReview.ts'
import { requestThreadDeletion } from '../../threads/actions/removal/deleteThreadWithWorktree.ts'
import { closeThreadPaneCommand } from '../../threads/actions/sessions/closeThreadSession.ts'
import { useIsThreadLocked } from '../../threads/actions/threadLocks.ts'
import { useThreadForkStore } from '../../threads/actions/useThreadForkStore.ts'
import { useThreadTransferStore } from '../../threads/actions/useThreadTransferStore.ts'
import { transferDestinations } from '../../threads/transfer/transferTargets.ts'
import { moveThreadToNewWorktree } from '../gitActions/moveThreadToNewWorktree.ts'
import { groupOpenThreads, ungroupThread } from '../model/threadGroups.ts'
import { useSidebarUiStore } from '../useSidebarUiStore.ts'
import { type MenuLine, type MenuSurface, RowMenu, SEPARATOR } from './rowMenu.tsx'
import {
  newThreadInWorktreeAction,
  projectGitSubmenu,
  useMoveToWorkspaceSubmenu,
  useRunActionSubmenu,
  useWorktreeGitSubmenu,
} from './submenus.tsx'

type Props = {
  thread: Thread
  project: Project
  surface: MenuSurface
  canRename?: boolean
  /** Set if the list has no rows for projects, where the user would otherwise find these actions. */
  showProjectActions?: boolean
}

/**
 * Experiments are stored under the same id that their threads carry as `groupId`. A match
 * therefore tells an experiment from a group made by the user, and the result is undefined for the
 * latter.
 */
export const useExperimentOf = (groupId: string | undefined) =>
  useExperimentsStore(({ experiments }) => experiments[groupId ?? ''])

/** A thread of an experiment has only few actions, because these threads are managed together. */
export function ThreadMenu(props: Props) {
  const { thread, surface, canRename } = props
  const { id, status, worktreePath, projectId } = thread
  const experiment = useExperimentOf(thread.groupId)
  const isFree = !experiment
  const isShown = useIsThreadShown(id)
  // True if several panes are open and this thread is in one of them. Grouping the open threads
  // from a thread that isn't open would leave that thread out.
  const isBesideOthers = useThreadPaneCount() > 1 && isShown
  // Comparing with this thread's project is enough: if no open thread differs from it, all open
  // threads share one project. With panes for a thread of project A and one of project B, the
  // result is true from either menu, and grouping is disabled.
  const mixesProjects = useAppStore(({ threads, view }) =>
    threads.some(
      (one) => one.projectId !== projectId && view.kind === 'thread' && view.panes.includes(one.id),
    ),
  )
  const checkoutLines = useCheckoutLines(props, isFree)
  // Runs for threads of an experiment too, because hooks can't be conditional. Its lines are left
  // out further down.
  const moveLines = useMoveLines(props)
  const { openExperiment } = useAppStore.getState()
  // Conditions leave false or undefined in the list instead of a line, which `MenuLine` allows.
  // The order here is the order in the menu.
  const lines: MenuLine[] = [
    ...checkoutLines,
    SEPARATOR,
    canRename && {
      id: 'rename',
      label: t('Rename'),
      icon: <Pencil />,
      run: () => useSidebarUiStore.getState().setEditingThreadId(id),
    },
    experiment && {
      id: 'open-experiment',
      label: t('Open experiment'),
      icon: <FlaskConical />,
      run: () => openExperiment(experiment.id, experiment.projectId),
    },
    canOpenThreadWindows() && {
      id: 'open-in-window',
      label: t('Open in new window'),
      icon: <AppWindow />,
      run: () => openThreadWindow(id).catch(showFailure),
    },
    {
      id: 'unload',
      label: t('Unload'),
      icon: <Power />,
      isDisabled: status === 'inactive' || status === 'launching',
      disabledReason: t(status === 'launching' ? 'Its agent is starting.' : "Its agent isn't running."),
      // Ends the thread's running session but keeps the thread. The line is disabled while no
      // agent runs or while one is still starting.
      run: () => closeThreadPaneCommand(id),
    },
    isFree && {
      id: 'mark-done',
      label: t(thread.done ? 'Mark as not done' : 'Mark as done'),
      icon: <CircleCheck />,
      run: () => toggleThreadDoneCommand(id),
    },
    {
      id: 'toggle-star',
      label: t(thread.starred ? 'Unstar' : 'Star'),
      icon: <Star />,
      run: () => toggleThreadStarCommand(id),
    },
    ...(isFree ? moveLines : []),
    isFree &&
      Boolean(thread.groupId) && {
        id: 'ungroup',
        label: t('Ungroup'),
        icon: <Ungroup />,
        run: () => ungroupThread(thread),
      },
    isBesideOthers &&
      !thread.groupId && {
        id: 'group-open-threads',
        label: t('Group open threads'),
        icon: <Group />,
        isDisabled: mixesProjects,
        disabledReason: t('They belong to different projects.'),
        // Offered only if this thread has no group yet, and its title is passed on for the new
        // one.
        run: () => groupOpenThreads(thread.title),
      },
    SEPARATOR,
    isFree && {
      id: 'archive',
      label: t('Archive'),
      icon: <Archive />,
      variant: 'warning',
      run: () => archiveThreadCommand(id),
    },
    isFree && {
      id: 'delete',
      label: t('Delete'),
      icon: <Trash2 />,
      variant: 'danger',
      // The menu's own position serves as the anchor, and the element it was opened from gets the
      // focus back. The delete button in the row measures itself instead.
      run: () =>
        requestThreadDeletion(id, worktreePath, projectId, {
          anchorPosition: surface.position,
          returnFocusElement: surface.target,
        }),
    },
  ]
  return <RowMenu surface={surface} label={thread.title} lines={lines} hostKey={thread.remoteServerId} />
}

/**
 * There are three cases. A thread of an experiment gets only the run action, and only in a
 * worktree. A thread in a worktree gets the actions for that worktree. Others can move to a new
 * worktree, with the project's git and run actions added where the list has no project rows.
 */
function useCheckoutLines({ thread, project, showProjectActions }: Props, isFree: boolean): MenuLine[] {
  const { id, worktreePath, worktreeBranch } = thread
  const review = () => openGitReview(project.id, worktreePath, id)
  // The submenu hooks come before the returns so that they run in the same order in each case.
  // This one's result is used only if the thread has a worktree.
  const worktreeGit = useWorktreeGitSubmenu(project.id, worktreePath ?? '', review)
  const runAction = useRunActionSubmenu(project, worktreePath)
  // Looks at the project's own folder, where a thread without a worktree works. A status that
  // hasn't been loaded counts as no changes.
  const hasChanges = useGitStatusStore(({ statuses: { [project.id]: status } }) =>
    Boolean(status && hasUncommitted(status)),
  )
  if (!isFree) return worktreePath ? [runAction] : []
  if (worktreePath)
    return [newThreadInWorktreeAction(project.id, worktreePath, worktreeBranch), worktreeGit, runAction]
  // The home folder usually isn't a repository, so don't offer to move its threads to a worktree.
  if (isHomeProject(project)) return []
  // The order matters, because the slice below drops the first entry if there is nothing
  // uncommitted to take along. With changes both entries appear, without changes only the second.
  const moves = [
    {
      id: 'move-to-worktree-with-changes',
      label: t('With uncommitted changes'),
      run: () => moveThreadToNewWorktree(id, true),
    },
    {
      id: 'move-to-worktree-clean',
      label: t('Without changes'),
      run: () => moveThreadToNewWorktree(id, false),
    },
  ]
  return [
    {
      type: 'submenu',
      id: 'move-to-worktree',
      label: t('Move to new worktree'),
      icon: <GitBranchPlus />,
      items: moves.slice(hasChanges ? 0 : 1),
    },
    ...(showProjectActions ? [projectGitSubmenu(project.id, review), runAction] : []),
  ]
}

/**
 * Collects the ways to take a thread elsewhere: to another workspace, into a fork, to another
 * machine or to another agent. Forking and moving between machines need a chat thread, while
 * continuing in another agent is listed for all.
 */
function useMoveLines({ thread, project }: Props): MenuLine[] {
  const { id, agentKind, remoteServerId } = thread
  const isChat = thread.presentationMode === 'gui'
  const isLocked = useIsThreadLocked(id)
  // The list is limited to the thread's machine and the project's location. If it is empty,
  // "Continue in another agent" is disabled as well, because `every` is true for an empty list.
  const agents = useInstalledAgentStatuses({ remoteServerId, projectLocation: project.location })
  // Destinations are looked for among the projects grouped with this one. A project without a
  // group passes an empty list.
  const canMove = transferDestinations(thread, useProjectGroup(project.id)?.members ?? []).length > 0
  // Sets the workspace in the app's own store first, so the sidebar follows at once, and then
  // sends the same choice to the host.
  const toWorkspace = useMoveToWorkspaceSubmenu(thread.workspaceId, (workspaceId) => {
    useAppStore.getState().setThreadWorkspace(id, workspaceId)
    setThreadWorkspaceOnHost(id, workspaceId)
  })
  // Only an explicit false from the adapter hides the workspace submenu. A thread without an
  // adapter gives undefined and keeps it.
  return [
    isHomeProject(project) && hostAdapterFor(thread)?.sharesClientWorkspaces !== false && toWorkspace,
    isChat && {
      id: 'fork-thread',
      label: t('Fork thread'),
      icon: <GitFork />,
      isDisabled: isLocked || thread.status === 'launching',
      // Only files a request in a store and doesn't fork by itself. Moving to another machine
      // works the same way.
      run: () => useThreadForkStore.getState().request(id),
    },
    isChat &&
      canMove && {
        id: 'move-to-machine',
        label: t('Move to another machine'),
        icon: <Server />,
        run: () => useThreadTransferStore.getState().request(id),
      },
    {
      id: 'continue-in',
      label: t('Continue in another agent'),
      icon: <ArrowRightLeft />,
      isDisabled: agents.every(({ kind }) => kind === agentKind),
      disabledReason: t('No other agent is installed.'),
      run: () => continueThreadInAgent(id),
    },
  ]
}
