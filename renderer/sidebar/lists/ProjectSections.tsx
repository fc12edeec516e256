/*
 * Draws the sidebar grouped by project, inside a single scroll area. Home projects are drawn
 * directly, while the others are wrapped in a sortable section that passes its drag handle on to
 * the header. The header is there in any case; the thread list below it is only mounted while the
 * project is open and usable, and divides its threads into live and finished rows.
 */
import type { Ref } from 'react'
import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import { useIsProjectUnreachable } from '../../projects/machines/useProjectMachines.ts'
import { useSortEpoch } from '../../shell/drag/useSortEpoch.ts'
import { useListedThreads } from '../model/useSidebarModel.ts'
import { NewThreadEntry } from '../rows/NewThreadEntry.tsx'
import { ProjectHeaderRow } from '../rows/ProjectHeaderRow.tsx'
import { SidebarListRow } from '../rows/SidebarListRow.tsx'
import { useSortableRow } from '../rows/useSortableRow.ts'
import { useSidebarUiStore } from '../useSidebarUiStore.ts'
import { AnimatedSidebarRows } from './AnimatedSidebarRows.tsx'
import { ListRows, ListScroller, useListSections } from './ListRows.tsx'

/**
 * The grouped layout: each project with its threads below. The home projects, which hold the threads outside
 * any folder, come first.
 */
export function ProjectSections({ projects }: { projects: readonly Project[] }) {
  // Used as a key on the sortable part only. After a drag those sections are mounted again, while
  // the home projects above keep their elements.
  const epoch = useSortEpoch()
  return (
    <ListScroller>
      {projects.filter(isHomeProject).map((project) => (
        <ProjectSection key={project.id} project={project} />
      ))}
      <div key={epoch}>
        {projects
          .filter((project) => !isHomeProject(project))
          .map((project, index) => (
            <SortableSection key={project.id} project={project} index={index} />
          ))}
      </div>
    </ListScroller>
  )
}

/**
 * `index` is the place among the sortable projects, since home projects are filtered out before
 * counting: with one home project and two others, the others get 0 and 1.
 */
function SortableSection({ project, index }: { project: Project; index: number }) {
  const { ref, handleRef } = useSortableRow(
    `project:${project.id}`,
    { type: 'project', projectId: project.id },
    { index, group: 'projects', takesDrops: true },
  )
  return (
    <div ref={ref}>
      <ProjectSection project={project} handleRef={handleRef} />
    </div>
  )
}

function ProjectSection({
  project,
  handleRef,
}: {
  project: Project
  /**
   * Left out for home projects, which have no sortable wrapper and so can't be dragged.
   */
  handleRef?: Ref<HTMLDivElement> | undefined
}) {
  // A project without an entry counts as expanded.
  const isCollapsed = useSidebarUiStore((ui) => ui.collapsedProjects[project.id] ?? false)
  // An unreachable project keeps just its header, like a collapsed or disabled one. For home
  // projects the disabled flag is ignored.
  const isUnreachable = useIsProjectUnreachable(project)
  return (
    <div role="group" aria-label={project.name} className="pb-1">
      <ProjectHeaderRow
        project={project}
        isCollapsed={isCollapsed}
        isUnreachable={isUnreachable}
        handleRef={handleRef}
      />
      {!isCollapsed && !isUnreachable && (isHomeProject(project) || !project.disabled) && (
        <ProjectThreadList projectId={project.id} />
      )}
    </div>
  )
}

function ProjectThreadList({ projectId }: { projectId: string }) {
  const threads = useListedThreads((thread) => thread.projectId === projectId)
  // The project's id doubles as the id of its list, which sets its rows apart from those of other
  // projects.
  const { live, label, done } = useListSections(projectId, threads)
  return (
    <div className="ps-3 pb-1">
      <NewThreadEntry projectId={projectId} />
      <ListRows rows={live} listId={projectId} />
      {label && <SidebarListRow entry={label} listId={projectId} />}
      <AnimatedSidebarRows rows={done} listId={projectId} />
    </div>
  )
}
