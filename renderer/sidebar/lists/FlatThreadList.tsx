/*
 * Lays out the sidebar that mixes the threads of all projects: controls at the top, live threads
 * below, and finished ones in an area of their own. The outer component reads the sidebar model
 * and passes only the filtered threads down, where they are split at the section label. The button
 * for a new thread uses the default project, if there is one, and offers the other projects as
 * actions.
 */
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { useProjectSwitchGroups } from '../../projects/groups/useProjectSwitchGroups.ts'
import { preferredGroupMember } from '../../projects/groups/useProjectGroupStore.ts'
import { ProjectIcon } from '../../projects/icons/ProjectIcon.tsx'
import { ProjectConnectionIndicator } from '../../projects/machines/ProjectConnectionIndicator.tsx'
import {
  useProjectMachineResolver,
  useProjectRemoteInfoResolver,
} from '../../projects/machines/useProjectMachines.ts'
import { projectLabel } from '../../projects/projectLabel.ts'
import { openNewThreadDraft } from '../../threads/actions/navigation/newThreadDrafts.ts'
import { FLAT_LIST_ID } from '../model/listEntries.ts'
import { useDefaultDraftProjectId, useSidebarModel } from '../model/useSidebarModel.ts'
import { NewThreadEntry } from '../rows/NewThreadEntry.tsx'
import type { Action } from '../rows/rowMenu.tsx'
import { SidebarListRow } from '../rows/SidebarListRow.tsx'
import { AnimatedSidebarRows } from './AnimatedSidebarRows.tsx'
import { ListRows, ListScroller, useListSections } from './ListRows.tsx'
import { ProjectFilter } from './ProjectFilter.tsx'

/** The threads of all projects in one list, with the done ones at the bottom. */
export function FlatThreadList() {
  const model = useSidebarModel()
  const draftProjectId = useDefaultDraftProjectId(model)
  const otherProjects = useNewThreadActions()
  // The filter appears if it has something to choose from or to bring back: with 1 visible project
  // out of 3 in the workspace it is shown, with 1 out of 1 it isn't.
  const { visibleProjects, workspaceProjects } = model
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <div className="flex items-center gap-1 px-2 pb-1">
        <div className="min-w-32 flex-1">
          {draftProjectId && <NewThreadEntry projectId={draftProjectId} otherProjects={otherProjects} />}
        </div>
        {(visibleProjects.length > 1 || workspaceProjects.length > visibleProjects.length) && (
          <ProjectFilter model={model} />
        )}
      </div>
      <FlatThreadSections threads={model.filteredThreads} />
    </div>
  )
}

/**
 * A separate component, so that opening another thread only renders the list again, and not the controls
 * above it.
 */
function FlatThreadSections({ threads }: { threads: readonly Thread[] }) {
  // Without a label there are no finished rows either, so the lower area is left out. With one,
  // both areas scroll on their own, and the lower takes up to half of the height.
  const { live, label, done } = useListSections(FLAT_LIST_ID, threads)
  return (
    <>
      <ListScroller>
        <ListRows rows={live} listId={FLAT_LIST_ID} />
      </ListScroller>
      {label && (
        <div className="flex max-h-1/2 flex-col">
          <div className="px-2">
            <SidebarListRow entry={label} listId={FLAT_LIST_ID} />
          </div>
          <ListScroller className="shrink">
            <AnimatedSidebarRows rows={done} listId={FLAT_LIST_ID} />
          </ListScroller>
        </div>
      )}
    </>
  )
}

/**
 * Gives one action for each group of projects, not for each project. The first member lends its
 * name and icon, and `slice` lets an empty group yield no action instead of failing.
 */
function useNewThreadActions(): Action[] {
  const infoOf = useProjectRemoteInfoResolver()
  const machineFor = useProjectMachineResolver()
  return useProjectSwitchGroups().flatMap(({ id, members, environments }) =>
    members.slice(0, 1).map((project) => ({
      id: `new-thread-project:${id}`,
      label: projectLabel(project),
      icon: <ProjectIcon project={project} remote={infoOf(project)} showEnvironment={false} />,
      trailingContent: <ProjectConnectionIndicator members={environments} machineFor={machineFor} />,
      // The preferred member is looked up when the action runs, so the draft may open in another
      // member than the one that lent the name.
      run: () => openNewThreadDraft(preferredGroupMember({ members })?.id),
    })),
  )
}
