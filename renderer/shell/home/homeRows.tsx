/*
 * Renders the two kinds of rows in the home view: one for a group of projects and one for a recent
 * thread. Both build on the same button classes and show a project's machine with the same badge.
 * The group row leaves its selection to the caller and writes to the stores only when a new thread
 * is requested. The thread row looks up its own project, and a click navigates to the thread.
 */
import { ChevronRight, Plus } from 'lucide-react'

import { ThreadProviderIcon } from '../../agents/icon/ThreadProviderIcon.tsx'
import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { RelativeTime } from '../../frame/controls/RelativeTime.tsx'
import { ThreadTitleText } from '../../frame/controls/ThreadTitleText.tsx'
import { memo } from '../../frame/text/memo.ts'
import { t } from '../../frame/text/t.ts'
import { preferredGroupMember, useProjectGroupStore } from '../../projects/groups/useProjectGroupStore.ts'
import { ProjectIcon, RemoteServerChip } from '../../projects/icons/ProjectIcon.tsx'
import { WslIcon } from '../../projects/machines/MachineIcon.tsx'
import { ProjectConnectionIndicator } from '../../projects/machines/ProjectConnectionIndicator.tsx'
import {
  useProjectMachineResolver,
  useProjectRemoteInfo,
} from '../../projects/machines/useProjectMachines.ts'
import { projectLabel } from '../../projects/projectLabel.ts'
import { toOwnIso } from '../../runtime/connections/hostClocks.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useProject } from '../../state/selectors/records.ts'
import { navigateToThread } from '../../threads/actions/navigation/navigateToThread.ts'

/**
 * The negative offset draws the focus outline inside the row, so a clipping container can't cut it
 * off. `min-w-0` lets the truncated label shrink instead of widening the row.
 */
const ROW =
  'flex h-8 w-full min-w-0 items-center gap-2 rounded-md px-2 text-left -outline-offset-2 outline-focus focus-visible:outline-2'

type GroupRowProps = { members: Project[]; isSelected: boolean; onToggle: () => void }

/** A project, with all machines that have it. */
export function HomeProjectGroupRow({ members, isSelected, onToggle }: GroupRowProps) {
  // The group must have at least one member, because the `!` only satisfies the type checker. The
  // first member supplies the icon and the name for the whole group.
  const anchor = members[0]!
  const remote = useProjectRemoteInfo(anchor)
  const machineFor = useProjectMachineResolver()
  function openDraft() {
    // The draft may open in a different member than the one whose name is shown. With members A
    // and B, the row is labelled after A, but if B is preferred, B is marked as used and gets the
    // draft.
    const { id } = preferredGroupMember({ members }) ?? anchor
    useProjectGroupStore.getState().markProjectUsed(id)
    useAppStore.getState().openDraft(id)
  }
  // The two buttons are siblings, since HTML allows no button inside another, so pressing the plus
  // doesn't also call `onToggle`. With a mouse, the plus is only transparent until hover or
  // keyboard focus, and so stays reachable with Tab.
  return (
    <div
      className={`group flex items-center rounded-md pr-1 ${isSelected ? 'bg-row-active' : 'hover:bg-row-hover'}`}
    >
      <button type="button" aria-pressed={isSelected} className={ROW} onClick={onToggle}>
        <ProjectIcon project={anchor} remote={remote} showEnvironment={members.length === 1} />
        <span className="min-w-0 flex-1 truncate">{projectLabel(anchor)}</span>
        {members.length > 1 ? (
          <ProjectConnectionIndicator members={members} machineFor={machineFor} />
        ) : (
          <MachineBadge project={anchor} />
        )}
      </button>
      <IconButton
        size="sm"
        label={t('New thread in {project}', { project: projectLabel(anchor) })}
        className="pointer-fine:not-group-hover:not-focus-visible:opacity-0"
        onPress={openDraft}
      >
        <Plus />
      </IconButton>
    </div>
  )
}

export const RecentThreadRow = memo(function RecentThreadRow(props: {
  thread: Thread
  showsProject: boolean
}) {
  const { thread, showsProject } = props
  // The project may be missing. The row then leaves out the label and the badge, but still opens
  // the thread.
  const project = useProject(thread.projectId)
  return (
    <button
      type="button"
      className={`group hover:bg-row-hover ${ROW}`}
      onClick={() => navigateToThread(thread.id)}
    >
      <ThreadProviderIcon thread={thread} className="size-4 shrink-0" />
      <span className="min-w-0 flex-1 truncate">
        <ThreadTitleText title={thread.title} />
      </span>
      {showsProject && project && (
        <span className="flex max-w-2/5 min-w-0 items-center gap-1.5 text-xs text-muted">
          <span className="truncate">{projectLabel(project)}</span>
          <MachineBadge project={project} />
        </span>
      )}
      <RelativeTime
        iso={toOwnIso(thread.remoteServerId, thread.updatedAt)}
        className="min-w-[4ch] shrink-0 text-right text-xs text-muted tabular-nums"
      />
      <ChevronRight aria-hidden className="size-3.5 shrink-0 text-muted opacity-0 group-hover:opacity-100" />
    </button>
  )
})

/**
 * A component of its own, because it calls a hook and both rows show it only under a condition.
 * Calling the hook directly in those branches would break React's rule of a fixed hook order.
 */
function MachineBadge({ project }: { project: Project }) {
  return (
    <>
      <RemoteServerChip info={useProjectRemoteInfo(project)} />
      {project.location.kind === 'wsl' && <WslIcon className="size-3.5 shrink-0 text-muted" />}
    </>
  )
}
