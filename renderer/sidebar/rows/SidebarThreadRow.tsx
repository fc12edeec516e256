/*
 * Draws the row of a single thread, with its title, state marks, checkout controls and context
 * menu. The thread's tone is computed once in the row and drives the icon, the marks and the live
 * text. The layout depends on `isTagged`: the git controls sit at the end of the first line in a
 * project's list, and beside the project's tag on a second line in a mixed list. Renaming goes
 * through the sidebar store, where one field holds the id of the row being edited. Threads of an
 * experiment keep their row but lose sorting, removal and the offer to mark them as done.
 */
import { Activity, Check, CircleAlert, CirclePause, GitBranch, Star } from 'lucide-react'

import { threadIconTone } from '../../agents/icon/threadIconTone.ts'
import { ThreadProviderIcon } from '../../agents/icon/ThreadProviderIcon.tsx'
import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { InlineRenameField } from '../../frame/controls/InlineRenameField.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { ThreadTitleText } from '../../frame/controls/ThreadTitleText.tsx'
import { memo } from '../../frame/text/memo.ts'
import { t } from '../../frame/text/t.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { useAppStore } from '../../state/app/store.ts'
import { worktreeKey } from '../../state/git/prKeys.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { useIsThreadShown } from '../../state/selectors/panes.ts'
import { useThreadHasActiveSubAgent } from '../../state/selectors/subAgents.ts'
import { useHasThreadDraftContent } from '../../state/selectors/threads.ts'
import {
  archiveThreadCommand,
  markThreadDoneCommand,
  renameThreadCommand,
} from '../../threads/actions/catalog/threadCommands.ts'
import { forkMarkOf } from '../../threads/actions/forkTitle.ts'
import { navigateToThread } from '../../threads/actions/navigation/navigateToThread.ts'
import { openGitReview } from '../../threads/actions/panels/openGitReview.ts'
import { requestThreadDeletion } from '../../threads/actions/removal/deleteThreadWithWorktree.ts'
import type { ThreadEntry } from '../model/listEntries.ts'
import { RowControl } from '../RowControl.tsx'
import { SidebarButton, type SidebarButtonProps } from '../SidebarButton.tsx'
import { useSidebarUiStore } from '../useSidebarUiStore.ts'
import { ProjectTag } from './ProjectTag.tsx'
import {
  type Checkout,
  doneText,
  DraftDot,
  FilesButton,
  GitControls,
  RemoveButton,
  TerminalButton,
  TimeSlot,
  useRemovesByDeleting,
  WaitingMark,
  WorkingMark,
} from './rowControls.tsx'
import { useRowMenu } from './rowMenu.tsx'
import { ThreadMenu, useExperimentOf } from './ThreadMenu.tsx'
import { useSortableRow } from './useSortableRow.ts'
import { useHasTypedAnswer } from '../../thread-pane/requests/formKit/useRequestDraft.ts'
import { useReadOnlyReason } from '../../projects/machines/useHostRight.ts'
import { projectLabel } from '../../projects/projectLabel.ts'

type Props = Omit<ThreadEntry, 'kind' | 'key'> & {
  project: Project
  /** Whether to show the project on a second line, because the list mixes several projects. */
  isTagged: boolean
}

/**
 * Read once when the module loads, so the rows can call the action without subscribing to the
 * store.
 */
const { setEditingThreadId } = useSidebarUiStore.getState()

/**
 * Activity of sub-agents is passed in separately because it isn't read from the thread's own
 * record. Callers therefore render again when a sub-agent starts or stops, even if the thread
 * stays the same.
 */
export const useThreadTone = (thread: Thread) =>
  threadIconTone(thread, { hasBackgroundActivity: useThreadHasActiveSubAgent(thread.id) })

/**
 * Keeps the mark of a fork visible when a long title is cut off. Otherwise the fork would look like its
 * source.
 */
function RowTitle({ title }: { title: string }) {
  // The mark is cut from the end of the title and drawn in a part that can't shrink. With a title
  // of 20 characters and a mark of 4, the first 16 may be truncated and the last 4 stay. The
  // return for a missing mark is also needed for the slice, since `slice(0, -0)` would give an
  // empty title.
  const mark = forkMarkOf(title)
  if (!mark) return <ThreadTitleText title={title} />
  return (
    <span className="flex">
      <span className="truncate">
        <ThreadTitleText title={title.slice(0, -mark.length)} />
      </span>
      <span className="shrink-0 whitespace-pre">{mark}</span>
    </span>
  )
}

export const SidebarThreadRow = memo(function SidebarThreadRow(props: Props) {
  const { thread, project, isTagged, threadIndex, group, sortDisabled } = props
  const { id, title, worktreePath } = thread
  const isCompact = useCompactLayout()
  // A candidate is a thread whose group id belongs to a known experiment. A group made by the user
  // leaves this false.
  const isCandidate = useExperimentOf(thread.groupId) !== undefined
  // The store holds one id for all rows, so starting to rename one row ends the editing of
  // another. Group headers use the same field with their own key.
  const isRenaming = useSidebarUiStore((ui) => ui.editingThreadId === id)
  const tone = useThreadTone(thread)
  const menu = useRowMenu()
  // The second argument describes the thread and its position, and the third controls the sorting
  // itself. A row is disabled while its title is edited, so that the pointer can be used inside
  // the text field. `sortDisabled` is weaker: it only stops the row from taking drops and is
  // passed along in the data.
  const { ref, handleRef } = useSortableRow(
    `thread:${id}`,
    {
      type: 'thread',
      threadId: id,
      projectId: project.id,
      worktreePath,
      sortGroup: group,
      sortIndex: threadIndex,
      sortDisabled,
    },
    { index: threadIndex, group, takesDrops: !sortDisabled, isDisabled: isCandidate || isRenaming },
  )
  // A branch without a path means that the worktree isn't there yet. The row then shows a
  // placeholder, and its file and terminal buttons stay hidden because there is no folder to open.
  const isProvisioning = !worktreePath && Boolean(thread.worktreeBranch)
  // For a worktree, the list entry decides whether this row shows the controls. For the project's
  // own folder, they appear only in a mixed list. A thread without a path or branch thus has them
  // when tagged and lacks them otherwise.
  const hasCheckout = worktreePath ? props.showWorktreeBadge : isTagged && !isProvisioning
  // Shared by the file, terminal and git controls, so all of them act on the same folder. A
  // missing `worktreePath` stands for the project's own folder, which is why the name falls back
  // to the project there.
  const checkout = {
    projectId: project.id,
    worktreePath,
    name: worktreePath ? (thread.worktreeBranch ?? title) : project.name,
  }
  // Built once and placed in one of two spots below, depending on `isTagged`. It is false if the
  // row has no checkout, and React draws nothing for that.
  const git = isProvisioning ? (
    <WorktreePlaceholder thread={thread} />
  ) : (
    hasCheckout && <ThreadGit thread={thread} checkout={checkout} isCandidate={isCandidate} />
  )
  // Clearing the id closes the text field. Cancelling does the same without the command.
  function rename(text: string) {
    renameThreadCommand(id, text)
    setEditingThreadId(null)
  }
  return (
    <>
      <div
        ref={ref}
        data-sidebar-thread={id}
        className={props.inGroup ? 'sidebar-group-member' : undefined}
        {...menu.handlers}
      >
        <ThreadButton
          threadId={id}
          handleRef={handleRef}
          icon={<ThreadProviderIcon thread={thread} tone={tone} className="size-4" />}
          label={
            <span className={doneText(thread.done)}>
              <RowTitle title={title} />
            </span>
          }
          tooltip={isTagged ? `${title} — ${projectLabel(project)}` : title}
          editor={
            isRenaming && (
              <InlineRenameField
                initialValue={title}
                onCommit={rename}
                onCancel={() => setEditingThreadId(null)}
              />
            )
          }
          liveText={tone !== 'inactive' && tone !== 'done'}
          onPress={() => navigateToThread(id)}
          onDoubleClick={() => setEditingThreadId(id)}
          suffix={
            <>
              <ThreadMarks thread={thread} tone={tone} />
              {hasCheckout && !isCompact && !isHomeProject(project) && <FilesButton {...checkout} />}
              {hasCheckout && !isCompact && <TerminalButton {...checkout} />}
              {!isTagged && git}
              <TimeSlot iso={thread.updatedAt} hostKey={thread.remoteServerId}>
                {!isCandidate && <RemoveThreadButton thread={thread} />}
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
        <ThreadMenu
          canRename
          thread={thread}
          project={project}
          surface={menu.surface}
          showProjectActions={isTagged}
        />
      )}
    </>
  )
})

/** A separate component, so that opening another thread doesn't render the row's controls again. */
function ThreadButton({ threadId, ...button }: SidebarButtonProps & { threadId: string }) {
  // The subscription to the open panes lives here, so a change of the active thread renders this
  // button but not the elements that the row passes in.
  return <SidebarButton {...button} isActive={useIsThreadShown(threadId)} />
}

/**
 * At most one mark for the tone appears, because each of these conditions needs a different tone.
 * The draft dot, the background tasks and the star are independent and can appear beside it. An
 * interrupted turn is marked only while the thread is inactive, so the mark goes away once the
 * thread runs again.
 */
function ThreadMarks({ thread, tone }: { thread: Thread; tone: ReturnType<typeof useThreadTone> }) {
  const hasDraft = useHasThreadDraftContent(thread.id)
  const hasAnswer = useHasTypedAnswer(thread.id)
  // Selects the number instead of the array, so the marks don't render again when a task changes
  // but the count stays the same. A thread without an entry counts as zero.
  const count = useAppStore((state) => state.runtimeBackgroundTasksByThread[thread.id]?.length ?? 0)
  const tasks = t('{count, plural, one {# background task} other {# background tasks}}', { count })
  return (
    <>
      {/* The thread's icon shows these states only by its colour, which screen readers can't read. */}
      {tone === 'working' && <WorkingMark />}
      {tone === 'attention' && <WaitingMark />}
      {tone === 'error' && (
        <CircleAlert role="img" aria-label={t('Failed')} className="size-3.5 text-danger" />
      )}
      {tone === 'finished' && (
        <Check role="img" aria-label={t('Finished')} className="size-3.5 text-success" />
      )}
      {tone === 'inactive' && thread.interruptedTurn?.reason === 'host_stopped' && (
        <CirclePause
          role="img"
          aria-label={
            thread.interruptedTurn.wasWaiting
              ? t('Was waiting for you when Quorvane stopped')
              : t('Was working when Quorvane stopped')
          }
          className="size-3.5 text-warning"
        />
      )}
      {(hasDraft || hasAnswer) && <DraftDot />}
      {count > 0 && tone !== 'working' && (
        <span role="img" aria-label={tasks} title={tasks}>
          <Activity className="size-3.5" />
        </span>
      )}
      {thread.starred && (
        <Star role="img" aria-label={t('Starred')} className="size-3 fill-current text-warning" />
      )}
    </>
  )
}

/**
 * Adds the offer to mark the thread as done in front of the usual git controls. The review is
 * opened with the thread's id, so it is tied to this thread and not just to the folder.
 */
function ThreadGit({
  thread,
  checkout,
  isCandidate,
}: {
  thread: Thread
  checkout: Checkout
  isCandidate: boolean
}) {
  const { id, title, projectId, worktreePath } = thread
  // Pull request data is stored by project and worktree, so threads that share a worktree see the
  // same state. Without a worktree the result is falsy, and a thread in the project's own folder
  // never gets the offer.
  const isMerged = useGitStatusStore(
    ({ prData }) => worktreePath && prData[worktreeKey(projectId, worktreePath)]?.state === 'merged',
  )
  const isReadOnly = useReadOnlyReason(thread.remoteServerId) !== undefined
  // `useCompactLayout` has to stay first in this chain. Behind an `&&` it would be skipped on some
  // renders, which breaks React's order of hooks.
  const offersDone = !useCompactLayout() && isMerged && !isCandidate && !thread.done && !isReadOnly
  return (
    <>
      {offersDone && (
        <RowControl
          isAlwaysShown
          label={t('Mark {title} as done', { title })}
          onClick={() => markThreadDoneCommand(id)}
        >
          <Check />
        </RowControl>
      )}
      <GitControls {...checkout} onReview={() => openGitReview(checkout.projectId, worktreePath, id)} />
    </>
  )
}

function WorktreePlaceholder({ thread }: { thread: Thread }) {
  // Only a launching thread shows the loader. In another state the worktree is still missing but
  // isn't being created, so the row names the branch instead.
  const isCreating = thread.status === 'launching'
  return (
    <RowControl
      disabled
      isAlwaysShown
      label={isCreating ? t('Creating worktree…') : (thread.worktreeBranch ?? thread.title)}
    >
      {isCreating ? <PixelLoader size="xs" /> : <GitBranch />}
    </RowControl>
  )
}

function RemoveThreadButton({ thread }: { thread: Thread }) {
  const { id, title, worktreePath, projectId } = thread
  const deletes = useRemovesByDeleting()
  // Archiving happens at once, while deletion is requested with a place on the screen. That place
  // is the middle of the button's right edge: with right 240, top 100 and height 20 it is x 240, y
  // 110. It is measured on the click, because the row may have scrolled since it was drawn.
  function remove(button: HTMLElement) {
    if (!deletes) return archiveThreadCommand(id)
    const { right, top, height } = button.getBoundingClientRect()
    requestThreadDeletion(id, worktreePath, projectId, {
      anchorPosition: { x: right, y: top + height / 2 },
      returnFocusElement: button,
    })
  }
  return (
    <RemoveButton
      name={title}
      deletes={deletes}
      hostKey={thread.remoteServerId}
      onClick={({ currentTarget }) => remove(currentTarget)}
    />
  )
}
