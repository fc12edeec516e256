/*
 * Renders the start page with projects on one side and threads on the other. Projects from the app
 * store are filtered, split into sections by workspace, and grouped within each section. Selecting
 * a group narrows the thread list to its members, and selecting it again shows the threads of all
 * listed projects. If there are no projects and no threads, a prompt for the first project takes
 * the place of both columns.
 */
import { type ReactNode, useState } from 'react'
import { useShallow } from 'zustand/shallow'
import { isHomeProject } from '../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'
import { groupProjectsByGroup } from '../../projects/groups/buildProjectGroups.ts'
import { useProjectGroups } from '../../projects/groups/useProjectGroups.ts'
import { WorkspaceIcon } from '../../projects/icons/WorkspaceIcon.tsx'
import { ManagedRootCatalogStatusNotice } from '../../remote/catalog/ManagedRootCatalogStatusNotice.tsx'
import { useListedThreads } from '../../sidebar/model/useSidebarModel.ts'
import { useAppStore } from '../../state/app/store.ts'
import { FirstProjectPrompt, useHasNoProjects } from '../firstRun/FirstProjectPrompt.tsx'
import { HomeProjectGroupRow, RecentThreadRow } from './homeRows.tsx'
import { type HomeSection, homeSections } from './homeSections.ts'

const RECENT_COUNT = 8

/** The main area while nothing is open: the projects, and the latest threads. */
export function HomeView() {
  const hasHomeScope = useSharedSettingsStore((settings) => settings.homeScopeEnabled)
  const workspaces = useSharedSettingsStore((settings) => settings.workspaces)
  // The filter returns a new array each time, so it needs the shallow comparison. Otherwise, every
  // read would look like a change. For a home project, only the setting counts, not `disabled`.
  const projects = useAppStore(
    useShallow((state) =>
      state.projects.filter((project) => (isHomeProject(project) ? hasHomeScope : !project.disabled)),
    ),
  )
  const grouping = useProjectGroups()
  const [selectedId, setSelectedId] = useState<string>()
  const sections = homeSections(projects, workspaces).map((section) => ({
    ...section,
    groups: groupProjectsByGroup(section.projects, grouping),
  }))
  // Searches the groups of all listed projects, not those of one section. If the selected group
  // disappears, this is undefined, and the page shows all projects again although `selectedId` is
  // still set.
  const selected = groupProjectsByGroup(projects, grouping).find(({ id }) => id === selectedId)
  // Includes finished threads, so that the empty list can tell “Everything is done” from “No
  // threads yet”.
  const all = useThreadsOf(new Set((selected?.members ?? projects).map(({ id }) => id)))
  const threads = all.filter(({ done }) => !done)
  // Finished threads are removed before the cut, so they don't use up places: of 12 threads with 3
  // done, 8 of the remaining 9 are shown. A selected group shows all its unfinished threads.
  const recent = selected ? threads : threads.slice(0, RECENT_COUNT)
  const hasNoProjects = useHasNoProjects()

  // This return must stay below the hooks, which have to run in every render. A single listed
  // thread, even a finished one, is enough to show the normal page.
  if (hasNoProjects && all.length === 0)
    return (
      <div className="h-full overflow-y-auto">
        <ManagedRootCatalogStatusNotice fallback={<FirstProjectPrompt isGreeting />} />
      </div>
    )
  return (
    <div className="@container h-full overflow-y-auto [scrollbar-gutter:stable]">
      <div className="mx-auto grid max-w-[1080px] content-start gap-x-10 gap-y-8 px-6 pt-[12vh] pb-10 @2xl:grid-cols-[clamp(16rem,30%,22rem)_minmax(0,1fr)]">
        {sections.length > 0 && (
          <Column heading={t('Projects')}>
            {sections.map(({ workspace, groups }) => (
              <HomeProjectSection key={groups[0]!.members[0]!.id} workspace={workspace}>
                {groups.map(({ id, members }) => (
                  <HomeProjectGroupRow
                    key={id}
                    members={members}
                    isSelected={id === selectedId}
                    onToggle={() => setSelectedId(id === selectedId ? undefined : id)}
                  />
                ))}
              </HomeProjectSection>
            ))}
          </Column>
        )}
        <Column heading={t('Recent threads')}>
          {recent.map((thread) => (
            <RecentThreadRow key={thread.id} thread={thread} showsProject={!selected} />
          ))}
          {recent.length === 0 && (
            <p className="appears-late px-2 py-1.5 text-muted">
              {all.length > 0
                ? t('Everything is done')
                : selected
                  ? t('No threads yet.')
                  : t('No threads yet. Press “New thread” to start one.')}
            </p>
          )}
        </Column>
      </div>
    </div>
  )
}

/** Returns the threads of these projects, the last changed one first. */
function useThreadsOf(projectIds: ReadonlySet<string>) {
  // `toSorted` copies the list, so the array from the hook keeps its order. The times are compared
  // as text, with the operands swapped to put the latest first.
  return useListedThreads(({ projectId }) => projectIds.has(projectId)).toSorted((one, other) =>
    other.updatedAt.localeCompare(one.updatedAt),
  )
}

function Column({ heading, children }: { heading: string; children: ReactNode }) {
  return (
    <section aria-label={heading} className="flex min-w-0 flex-col gap-px">
      <h2 className="mb-2 px-2 font-semibold">{heading}</h2>
      {children}
    </section>
  )
}

function HomeProjectSection({
  workspace,
  children,
}: Pick<HomeSection, 'workspace'> & { children: ReactNode }) {
  // Without a workspace, the groups appear directly under the column's heading. The value 'other'
  // stands for a section that has a name but no workspace object, and so no icon.
  if (!workspace) return children
  const name = workspace === 'other' ? t('Other projects') : workspace.name
  return (
    <div role="group" aria-label={name} className="mb-2 flex flex-col gap-px">
      <h3 className="flex h-8 items-center gap-2 px-2 text-xs font-medium text-muted">
        {workspace !== 'other' && <WorkspaceIcon icon={workspace.icon} className="mx-px size-3.5 shrink-0" />}
        <span className="truncate">{name}</span>
      </h3>
      {children}
    </div>
  )
}
