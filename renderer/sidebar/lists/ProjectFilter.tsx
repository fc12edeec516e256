/*
 * Shows a button that sums up the project filter, and behind it a popover or sheet with one option
 * per project group. The filter itself isn't held here: it comes in with the model, and pressing
 * an option writes the new one to the sidebar's UI store. Local state only covers whether the
 * surface is open and which project's menu is shown on top of it. The option button is exported,
 * so that further filters passed as children can look and behave the same.
 */
import { Check, ChevronDown, Ellipsis, ListFilter } from 'lucide-react'
import { type KeyboardEvent, type ReactNode, useState } from 'react'
import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import type { MenuPosition } from '../../frame/controls/menu/contextMenuEntry.ts'
import { ResponsiveMenuSurface } from '../../frame/controls/ResponsiveMenuSurface.tsx'
import { useResponsiveMenuMode } from '../../frame/controls/useResponsiveMenuMode.ts'
import { t } from '../../frame/text/t.ts'
import { groupProjectsByGroup } from '../../projects/groups/buildProjectGroups.ts'
import { useProjectGroups } from '../../projects/groups/useProjectGroups.ts'
import { ProjectIcon } from '../../projects/icons/ProjectIcon.tsx'
import { ProjectConnectionIndicator } from '../../projects/machines/ProjectConnectionIndicator.tsx'
import {
  useProjectMachineResolver,
  useProjectRemoteInfoResolver,
} from '../../projects/machines/useProjectMachines.ts'
import { projectLabel } from '../../projects/projectLabel.ts'
import { toggleInFilter } from '../model/projectFilter.ts'
import type { SidebarModel } from '../model/useSidebarModel.ts'
import { ProjectMenu } from '../rows/ProjectMenu.tsx'
import { useSidebarUiStore } from '../useSidebarUiStore.ts'

type Props = {
  model: SidebarModel
  /** Renders the button for this filter on a phone. The button calls `open` to show the sheet. */
  renderTrigger?: (open: () => void) => ReactNode
  /** Further filters, shown above the projects. */
  children?: ReactNode
}

/**
 * Writing needs no subscription, so the action is taken from the store once, when the module
 * loads.
 */
const { setFlatListProjectFilter } = useSidebarUiStore.getState()

/**
 * Selects the projects whose threads are shown in the list that mixes all projects. Also offers each
 * project's menu, because that list has no rows for projects.
 */
export function ProjectFilter({ model, renderTrigger, children }: Props) {
  const {
    workspaceProjects,
    filterableProjectIds: listedIds,
    activeProjectFilter: filter,
    threadCounts,
  } = model
  const [isOpen, setOpen] = useState(false)
  // The project whose menu is open, and where to put it. Undefined while no menu is open.
  const [menu, setMenu] = useState<{ project: Project; position: MenuPosition }>()
  const infoOf = useProjectRemoteInfoResolver()
  const machineFor = useProjectMachineResolver()
  // One option per group, represented by its first member. `ids` keeps the members that can be
  // filtered. Groups left without any move to the end, and the rest keep their order, because the
  // sort is stable.
  const groups = groupProjectsByGroup(workspaceProjects, useProjectGroups())
    .map(({ members }) => ({
      project: members[0]!,
      members,
      ids: members.map(({ id }) => id).filter((id) => listedIds.has(id)),
    }))
    .toSorted((one, other) => Number(one.ids.length === 0) - Number(other.ids.length === 0))
  // A group counts as chosen as soon as one of its members is in the filter. Without a filter,
  // that is every group with a listed project.
  const chosen = groups.filter(({ ids }) => ids.some((id) => (filter ?? listedIds).has(id)))
  const several = t('{count, plural, one {# project} other {# projects}}', { count: chosen.length })
  // A single chosen group is shown by name, any other number as a count of groups: two chosen
  // groups give "2 projects", even if they have five members between them.
  const summary = filter
    ? chosen.length === 1
      ? projectLabel(chosen[0]!.project)
      : several
    : t('All projects')
  const trigger = renderTrigger?.(() => setOpen(true)) ?? (
    <Button
      variant="ghost"
      aria-description={t('Filter by project')}
      className={`min-w-0 shrink px-2 text-xs ${filter ? '' : 'text-muted'}`}
    >
      <ListFilter className="size-3.5" />
      <span className="truncate">{summary}</span>
      <ChevronDown className="size-3" />
    </Button>
  )
  return (
    <ResponsiveMenuSurface
      isOpen={isOpen}
      onOpenChange={(next) => {
        setOpen(next)
        // Cleared on opening and closing alike, so that a project menu left open doesn't come back
        // with the surface.
        setMenu(undefined)
      }}
      label={children ? t('Filter') : t('Filter by project')}
      trigger={trigger}
      placement="bottom start"
      dialogClassName="w-72 p-1"
    >
      <div
        role="presentation"
        className="flex flex-col overflow-y-auto in-[.m-sheet]:px-2"
        onKeyDown={moveFocusByArrows}
      >
        {children}
        <SheetOptionButton
          label={t('All projects')}
          selected={!filter}
          onPress={() => setFlatListProjectFilter(null)}
        />
        {groups.map((group) => {
          // The count adds up the filterable members: 3 and 2 threads show as 5, and a member
          // without a count adds 0. Pressing toggles all these members together. A group without
          // any stays listed but disabled, while its menu can still be opened.
          const { project, members, ids } = group
          return (
            <div key={project.id} className="flex items-center">
              <SheetOptionButton
                label={projectLabel(project)}
                icon={<ProjectIcon project={project} remote={infoOf(project)} showEnvironment={false} />}
                count={ids.reduce((sum, id) => sum + (threadCounts.get(id) ?? 0), 0)}
                selected={chosen.includes(group)}
                onPress={
                  ids.length > 0
                    ? () => setFlatListProjectFilter(toggleInFilter(filter, listedIds, ids))
                    : undefined
                }
              >
                <ProjectConnectionIndicator members={members} machineFor={machineFor} />
              </SheetOptionButton>
              <IconButton
                label={t('Options for {name}', { name: project.name })}
                tooltip={false}
                className={isHomeProject(project) ? 'invisible' : ''}
                onPress={({ target }) => {
                  // Measured on each press, because the list scrolls. The menu starts at the lower
                  // left corner of the button.
                  const { left, bottom } = target.getBoundingClientRect()
                  setMenu({ project, position: { x: left, y: bottom } })
                }}
              >
                <Ellipsis />
              </IconButton>
            </div>
          )
        })}
      </div>
      {menu && (
        <ProjectMenu
          project={menu.project}
          surface={{ position: menu.position, target: null, onClose: () => setMenu(undefined) }}
          onAction={() => setOpen(false)}
        />
      )}
    </ResponsiveMenuSurface>
  )
}

/**
 * Moves between the enabled options, which are recognised by the `aria-pressed` that
 * `SheetOptionButton` sets. That way options passed in as children take part too.
 */
function moveFocusByArrows({ key, target, currentTarget }: KeyboardEvent): void {
  if (key !== 'ArrowDown' && key !== 'ArrowUp') return
  const options = [...currentTarget.querySelectorAll<HTMLElement>('[aria-pressed]:enabled')]
  const next = options.indexOf(target as HTMLElement) + (key === 'ArrowDown' ? 1 : -1)
  // Wraps around at both ends. With 4 options, down from the last gives 4 % 4 = 0, the first; up
  // from the first gives -1, which `at` reads as the last. Without options nothing is focused.
  options.at(next % options.length)?.focus()
}

type OptionProps = {
  label: string
  icon?: ReactNode
  /**
   * Zero is shown as 0; only a missing count leaves the space blank.
   */
  count?: number
  selected: boolean
  /**
   * Required, so that callers must decide: undefined disables the button.
   */
  onPress: (() => void) | undefined
  children?: ReactNode
}

const IN_POPOVER =
  'flex h-row items-center gap-2 rounded-md px-2 text-start -outline-offset-2 outline-focus hover:bg-default focus-visible:outline-2'

/**
 * The check mark is hidden but keeps its space, so labels stay aligned whether or not their option
 * is selected.
 */
export function SheetOptionButton({ label, icon, count, selected, onPress, children }: OptionProps) {
  const { mobile } = useResponsiveMenuMode()
  return (
    <button
      type="button"
      aria-pressed={selected}
      disabled={!onPress}
      className={`w-full min-w-0 disabled:opacity-50 ${mobile ? 'm-sheet-action' : IN_POPOVER}`}
      onClick={onPress}
    >
      <Check aria-hidden className={`size-4 shrink-0 text-accent ${selected ? '' : 'invisible'}`} />
      {icon}
      <span className="flex-1 truncate">{label}</span>
      {children}
      <span className="min-w-4 text-end text-xs text-muted tabular-nums">{count}</span>
    </button>
  )
}
