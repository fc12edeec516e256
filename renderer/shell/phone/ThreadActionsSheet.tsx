/*
 * Offers the actions for a thread in a sheet that a round button opens. The list is built anew on
 * each render from the thread's current state, and a choice comes back from the menu as an ID,
 * which is looked up in that same list to run its action. A thread that the user may only read
 * gets just the notes and a disabled line with the reason. Which worktree entries appear depends
 * on whether the thread already has a worktree with a known branch.
 */
import {
  Archive,
  ArrowRightLeft,
  CircleCheck,
  Ellipsis,
  GitFork,
  NotebookPen,
  Pencil,
  Plus,
  SquareTerminal,
  Star,
  Trash2,
} from 'lucide-react'
import { useState } from 'react'
import { isHomeProject } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { ContextMenuItem } from '../../frame/controls/menu/contextMenuEntry.ts'
import { SheetMenuList } from '../../frame/controls/menu/SheetMenuList.tsx'
import { MobileSheet } from '../../frame/controls/sheet/MobileSheet.tsx'
import { t } from '../../frame/text/t.ts'
import { useReadOnlyReason } from '../../projects/machines/useHostRight.ts'
import { moveThreadToNewWorktree } from '../../sidebar/gitActions/moveThreadToNewWorktree.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { getProject } from '../../state/selectors/records.ts'
import {
  archiveThreadCommand,
  toggleThreadDoneCommand,
  toggleThreadStarCommand,
} from '../../threads/actions/catalog/threadCommands.ts'
import { continueThreadInAgent } from '../../threads/actions/navigation/continueThreadInAgent.ts'
import { openNewThreadInWorktree } from '../../threads/actions/navigation/newThreadDrafts.ts'
import { requestThreadDeletion } from '../../threads/actions/removal/deleteThreadWithWorktree.ts'
import { openProjectTerminal } from '../../threads/actions/terminals/projectTerminal.ts'
import { isCreatingWorktree } from '../../thread-pane/pane/useIsCreatingWorktree.ts'
import { worktreeBranchForPath } from '../../threads/actions/worktrees/worktreeBranchForPath.ts'
import { MobileCircleButton } from './pageSlots.tsx'

type Props = { thread: Thread; canContinue: boolean; onRename: () => void }
/**
 * A menu entry together with what it does. The result of run is ignored, so failures must be
 * handled inside the called action.
 */
type Action = ContextMenuItem & { run: () => unknown }

export function ThreadActionsSheet(props: Props) {
  const [isOpen, setIsOpen] = useState(false)
  // A non-empty reason replaces the whole list, so none of the entries that change the thread are
  // even built.
  const readOnlyReason = useReadOnlyReason(props.thread.remoteServerId)
  const actions = readOnlyReason
    ? [notesAction(), { id: 'watching', label: readOnlyReason, isDisabled: true, run: () => undefined }]
    : threadActions(props)
  // Closes the sheet before running the action, so that whatever the action opens doesn't compete
  // with it. An ID that isn't in the list does nothing.
  function choose(id: string) {
    setIsOpen(false)
    actions.find((action) => action.id === id)?.run()
  }
  return (
    <>
      <MobileCircleButton aria-label={t('Thread actions')} onPress={() => setIsOpen(true)}>
        <Ellipsis className="size-5" />
      </MobileCircleButton>
      <MobileSheet isOpen={isOpen} label={t('Thread actions')} onClose={() => setIsOpen(false)}>
        <p className="m-sheet-head">{props.thread.title}</p>
        <SheetMenuList entries={actions} onChoose={choose} />
      </MobileSheet>
    </>
  )
}

/**
 * Builds the full list in display order. Conditional entries evaluate to false when they don't
 * apply, and are filtered out at the end.
 */
function threadActions({ thread, canContinue, onRename }: Props): Action[] {
  const { id, projectId, worktreePath } = thread
  const actions: (Action | false)[] = [
    { id: 'rename', label: t('Rename'), icon: <Pencil />, run: onRename },
    canContinue && {
      id: 'continue',
      label: t('Continue in another agent'),
      icon: <ArrowRightLeft />,
      run: () => continueThreadInAgent(id),
    },
    notesAction(),
    !isCreatingWorktree(thread) && {
      id: 'terminal',
      label: worktreePath ? t('Worktree terminal') : t('Project terminal'),
      icon: <SquareTerminal />,
      // Without a worktree path, this opens the project's terminal, in line with the label above.
      run: () => openProjectTerminal(projectId, worktreePath),
    },
    ...worktreeActions(thread),
    {
      id: 'done',
      label: thread.done ? t('Mark as not done') : t('Mark as done'),
      icon: <CircleCheck />,
      run: () => toggleThreadDoneCommand(id),
    },
    {
      id: 'star',
      label: thread.starred ? t('Unstar') : t('Star'),
      icon: <Star />,
      run: () => toggleThreadStarCommand(id),
    },
    {
      id: 'archive',
      label: t('Archive'),
      icon: <Archive />,
      variant: 'warning',
      run: () => archiveThreadCommand(id),
    },
    {
      id: 'delete',
      label: t('Delete'),
      icon: <Trash2 />,
      variant: 'danger',
      run: () => requestThreadDeletion(id, worktreePath, projectId),
    },
  ]
  return actions.filter((action) => action !== false)
}

/**
 * A function and not a constant, so that the label is translated when the list is built and not
 * when the module loads.
 */
const notesAction = (): Action => ({
  id: 'notes',
  label: t('Notes'),
  icon: <NotebookPen />,
  run: () => usePanelStore.getState().openMobileUtilityPage('notes'),
})

/**
 * Returns one entry for a thread in a worktree, two for a thread that can move to one, or none.
 */
function worktreeActions(thread: Thread): Action[] {
  const { projectId, worktreePath } = thread
  // The branch stored with the thread wins; the lookup by path runs only if that is null or
  // undefined. Without a worktree path, there is no lookup at all.
  const branch = worktreePath && (thread.worktreeBranch ?? worktreeBranchForPath(projectId, worktreePath))
  // Both values are needed to start a thread there. A path whose branch can't be determined falls
  // through to the move entries below.
  if (worktreePath && branch) {
    const run = () => openNewThreadInWorktree(projectId, worktreePath, branch)
    return [{ id: 'new-thread', label: t('New thread in this worktree'), icon: <Plus />, run }]
  }
  const project = getProject(projectId)
  // The home folder usually isn't a repository, so don't offer to move its threads to a worktree.
  if ((project && isHomeProject(project)) || isCreatingWorktree(thread)) return []
  // Yields the IDs "move:true" and "move:false". They must differ, because the sheet runs the
  // first action with a matching ID.
  return [true, false].map((withChanges) => ({
    id: `move:${withChanges}`,
    label: withChanges
      ? t('Move to a new worktree with changes')
      : t('Move to a new worktree without changes'),
    icon: <GitFork />,
    run: () => moveThreadToNewWorktree(thread.id, withChanges),
  }))
}
