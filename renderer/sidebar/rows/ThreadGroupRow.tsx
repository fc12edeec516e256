/*
 * Draws the header of a thread group and offers the actions that concern all its members. The same
 * row serves groups made by the user and experiments; looking up the group's id among the
 * experiments decides which, and with it the icon, the way to rename and the way to remove. The
 * actions are built once as objects and then used twice, as buttons in the row and as lines in the
 * menu. Whether the group is folded and whether it is being renamed are both kept in the sidebar
 * store under one key.
 */
import { Archive, Columns2, FlaskConical, Pencil, Trash2, Ungroup } from 'lucide-react'
import {
  askToDiscardExperiment,
  useIsDiscardingExperiment,
} from '../../automation/experiments/askToDiscardExperiment.tsx'
import type { Project } from '../../contracts/records/projects/project.ts'
import { InlineRenameField } from '../../frame/controls/InlineRenameField.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { askToConfirm } from '../../frame/controls/askToConfirm.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { useAppStore } from '../../state/app/store.ts'
import { deleteThreadsCommand } from '../../threads/actions/removal/removeThreadsCommand.ts'
import { SidebarSyncButton } from '../gitControls/SidebarSyncButton.tsx'
import { asksUser, lastUpdateOf, type SidebarThreadGroup, threadGroupKey } from '../model/listEntries.ts'
import { archiveThreadGroup, dissolveThreadGroup, renameThreadGroup } from '../model/threadGroups.ts'
import { RowControl } from '../RowControl.tsx'
import { SidebarButton } from '../SidebarButton.tsx'
import { useSidebarUiStore } from '../useSidebarUiStore.ts'
import { ProjectTag } from './ProjectTag.tsx'
import {
  Chevron,
  DoneMark,
  doneText,
  RemoveButton,
  TimeSlot,
  useRemovesByDeleting,
  WaitingMark,
} from './rowControls.tsx'
import { type Action, type MenuLine, RowMenu, SEPARATOR, useRowMenu } from './rowMenu.tsx'
import { markAllDoneAction } from './submenus.tsx'
import { useExperimentOf } from './ThreadMenu.tsx'

type Props = { group: SidebarThreadGroup; project: Project; isTagged: boolean }

const { setEditingThreadId, setWorktreeCollapsed } = useSidebarUiStore.getState()
/**
 * Loads the module on first use. The promise also rejects if loading fails, so the caller has to
 * handle errors from both steps.
 */
const renameExperiment = (id: string, title: string) =>
  import('../../automation/experiments/renameExperiment.ts').then((actions) =>
    actions.renameExperiment(id, title),
  )

/** The header of threads that the user has grouped, or of an experiment. */
export function ThreadGroupRow({ group, project, isTagged }: Props) {
  const { groupId, groupName, threads } = group
  // Group headers share the store's fields with worktrees and threads, so folding and renaming
  // must both use this key and not the bare `groupId`.
  const key = threadGroupKey(groupId)
  const experiment = useExperimentOf(groupId)
  const isDiscarding = useIsDiscardingExperiment(groupId)
  const hasButtons = !useCompactLayout()
  // A group without an entry is open, so only groups that were folded at some time need one.
  const isCollapsed = useSidebarUiStore((ui) => ui.collapsedWorktrees[key] ?? false)
  const isRenaming = useSidebarUiStore((ui) => ui.editingThreadId === key)
  const deletes = useRemovesByDeleting()
  const menu = useRowMenu()
  // Threads that aren't done yet. With three threads of which two are done, this is 1: the header
  // isn't dimmed, but "Open all" is disabled because it needs at least two. At 0 the header is
  // dimmed and gets the done mark.
  const liveCount = threads.filter(({ done }) => !done).length
  const { openExperiment, openGroupGrid, openGroupView } = useAppStore.getState()

  // An experiment always goes to its own question, whatever `isDeletion` says, so its threads are
  // never archived or deleted from here directly. For other groups, archiving doesn't ask and
  // deleting does.
  async function remove(isDeletion: boolean) {
    if (experiment) return askToDiscardExperiment(groupId)
    if (!isDeletion) return archiveThreadGroup(group)
    // Always ask before deleting a whole group, even if the user has turned off this question for single
    // threads.
    const isConfirmed = await askToConfirm({
      title: t('Delete {name}', { name: groupName }),
      body: t('All threads in the group will be deleted.'),
      confirmLabel: t('Delete'),
    })
    if (!isConfirmed) return
    // The group is dissolved before its threads go. `threads` comes from the render that created
    // this function, so it still lists the members afterwards.
    dissolveThreadGroup(groupId)
    deleteThreadsCommand(threads)
  }
  function rename(name: string) {
    // The text field closes without waiting for the experiment's new name. If that rename fails,
    // the error is reported separately.
    if (experiment) renameExperiment(groupId, name).catch(showFailure)
    else renameThreadGroup(groupId, name)
    setEditingThreadId(null)
  }
  // Undefined for a group that isn't an experiment. The buttons filter it out below, and the menu
  // gets it as an empty line entry.
  const openBoard: Action | undefined = experiment && {
    id: 'open-experiment',
    label: t('Open experiment'),
    icon: <FlaskConical />,
    run: () => openExperiment(experiment.id, experiment.projectId),
  }
  const openAll: Action = {
    id: 'open-all',
    label: t('Open all'),
    icon: <Columns2 />,
    isDisabled: liveCount < 2,
    // Experiments open in a grid of their own, other groups in the group view.
    run: () => (experiment ? openGroupGrid(groupId) : openGroupView(groupId)),
  }
  // The last part of the menu. An experiment can only be discarded as a whole, so marking as done,
  // archiving and ungrouping are left to groups made by the user.
  const endings: MenuLine[] = experiment
    ? [
        SEPARATOR,
        {
          id: 'discard-experiment',
          label: t('Discard experiment'),
          icon: <Trash2 />,
          variant: 'danger',
          isDisabled: isDiscarding,
          run: () => askToDiscardExperiment(groupId),
        },
      ]
    : [
        markAllDoneAction(threads),
        SEPARATOR,
        {
          id: 'archive-all',
          label: t('Archive all'),
          icon: <Archive />,
          variant: 'warning',
          // Passes false and so archives even if the user's setting makes the row's own button
          // delete. That button passes `deletes` instead.
          run: () => remove(false),
        },
        {
          id: 'ungroup-all',
          label: t('Ungroup all'),
          icon: <Ungroup />,
          variant: 'warning',
          run: () => dissolveThreadGroup(groupId),
        },
      ]
  const renaming: Action = {
    id: 'rename-group',
    label: t('Rename'),
    icon: <Pencil />,
    // Stores the group's key where a thread row stores its id. This header compares against the
    // same key to show the text field.
    run: () => setEditingThreadId(key),
  }
  // Disabled actions are dropped from the row, but the menu still lists them. In the compact
  // layout no buttons remain, and the menu is the only way to these actions.
  const buttons = [openBoard, openAll]
    .filter((action) => action !== undefined)
    .filter(({ isDisabled }) => hasButtons && !isDisabled)
  return (
    <>
      <div {...menu.handlers}>
        <SidebarButton
          liveText
          icon={experiment ? <FlaskConical aria-hidden /> : <Chevron isOpen={!isCollapsed} />}
          label={<span className={doneText(liveCount === 0)}>{groupName}</span>}
          tooltip={groupName}
          editor={
            isRenaming && (
              <InlineRenameField
                initialValue={groupName}
                onCommit={rename}
                onCancel={() => setEditingThreadId(null)}
              />
            )
          }
          isExpanded={!isCollapsed}
          onPress={() => setWorktreeCollapsed(key, !isCollapsed)}
          suffix={
            !isRenaming && (
              <>
                {isCollapsed && threads.some(asksUser) && <WaitingMark />}
                {liveCount === 0 && <DoneMark />}
                <span className="px-1 tabular-nums">{threads.length}</span>
                {isTagged && <ProjectTag inline project={project} />}
                {isTagged && hasButtons && <SidebarSyncButton projectId={project.id} />}
                {buttons.map(({ id, label, icon, run }) => (
                  <RowControl key={id} label={label} onClick={run}>
                    {icon}
                  </RowControl>
                ))}
                {isDiscarding ? (
                  <PixelLoader size="xs" />
                ) : (
                  <TimeSlot iso={lastUpdateOf(threads)} hostKey={project.remoteServerId}>
                    <RemoveButton
                      name={groupName}
                      hostKey={project.remoteServerId}
                      deletes={deletes || experiment !== undefined}
                      onClick={() => void remove(deletes)}
                    />
                  </TimeSlot>
                )}
              </>
            )
          }
        />
      </div>
      {menu.surface && (
        <RowMenu
          surface={menu.surface}
          label={groupName}
          hostKey={project.remoteServerId}
          lines={[openBoard, openAll, renaming, ...endings]}
        />
      )}
    </>
  )
}
