/*
 * Assembles the menu of a project from plain actions and submenus, and hands it to `RowMenu`.
 * Which lines appear depends on the stored `disabled` flag, on whether the project has a remote
 * owner and on the kind of client. One submenu edits the overrides that group folders on different
 * machines into one project.
 */
import { CloudOff, Eye, EyeOff, Server, Settings, SquareTerminal, Trash2 } from 'lucide-react'
import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import { t } from '../../frame/text/t.ts'
import { detachProjectFromGroup, mergeProjectGroups } from '../../projects/groups/groupOverrides.ts'
import { useProjectGroups } from '../../projects/groups/useProjectGroups.ts'
import { useProjectGroupStore } from '../../projects/groups/useProjectGroupStore.ts'
import { projectEnvironmentKey } from '../../projects/machines/machine.ts'
import {
  projectEnvironmentLabel,
  useIsProjectUnreachable,
} from '../../projects/machines/useProjectMachines.ts'
import { setProjectWorkspaceOnHost } from '../../remote/catalog/intents.ts'
import { isBrowserHost } from '../../runtime/clientRuntime.ts'
import { remoteOwnerOf } from '../../runtime/values/remoteIds.ts'
import { useAppStore } from '../../state/app/store.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { openGitReview } from '../../threads/actions/panels/openGitReview.ts'
import { removeProjectCommand } from '../../threads/actions/projects/removeProjectCommand.tsx'
import { setProjectDisabledCommand } from '../../threads/actions/projects/setProjectDisabledCommand.ts'
import { stopShowingProject } from '../../threads/actions/projects/stopShowingProject.ts'
import { openProjectTerminal } from '../../threads/actions/terminals/projectTerminal.ts'
import { type ActionSubmenu, type MenuLine, type MenuSurface, RowMenu, SEPARATOR } from './rowMenu.tsx'
import { projectGitSubmenu, useMoveToWorkspaceSubmenu, useRunActionSubmenu } from './submenus.tsx'

type Props = { project: Project; surface: MenuSurface; onAction?: () => void }

export function ProjectMenu({ project, surface, onAction }: Props) {
  const { id, disabled } = project
  // Not the same as `disabled`: this one means the host can't be reached and greys lines out,
  // whereas the stored flag removes them.
  const isDisabled = useIsProjectUnreachable(project)
  const owner = remoteOwnerOf(project)
  const runAction = useRunActionSubmenu(project, undefined, isDisabled)
  const environments = useEnvironmentsSubmenu(project)
  // The local store changes first, so the sidebar moves the project without waiting for the host
  // to be told.
  const toWorkspace = useMoveToWorkspaceSubmenu(project.workspaceId, (workspaceId) => {
    useAppStore.getState().setProjectWorkspace(id, workspaceId)
    setProjectWorkspaceOnHost(id, workspaceId)
  })
  // A line whose condition fails stays in the array as a falsy value. The toggle is dropped only
  // for a project with a remote owner in a browser client.
  const lines: MenuLine[] = [
    {
      id: 'project-settings',
      label: t('Project settings'),
      icon: <Settings />,
      run: () => usePanelStore.getState().openProjectSettings(id),
    },
    !disabled && {
      id: 'open-terminal',
      label: t('Open terminal'),
      icon: <SquareTerminal />,
      isDisabled,
      run: () => openProjectTerminal(id),
    },
    !disabled && projectGitSubmenu(id, () => openGitReview(id), isDisabled),
    !disabled && runAction,
    toWorkspace,
    environments,
    SEPARATOR,
    !(owner && isBrowserHost()) && {
      id: 'toggle-disabled',
      label: t(disabled ? 'Enable project' : 'Disable project'),
      icon: disabled ? <Eye /> : <EyeOff />,
      // A project without the flag counts as enabled, so undefined becomes `true` here and
      // disables it.
      run: () => setProjectDisabledCommand(id, !disabled),
    },
    owner && {
      id: 'stop-showing',
      label: t('Stop showing here'),
      icon: <CloudOff />,
      // Needs the owner, so the line exists only for projects that have one.
      run: () => stopShowingProject(project, owner),
    },
    {
      id: 'remove-project',
      label: t('Remove project'),
      icon: <Trash2 />,
      variant: 'danger',
      isDisabled,
      run: () => removeProjectCommand(project),
    },
  ]
  return (
    <RowMenu
      surface={surface}
      label={project.name}
      lines={lines}
      hostKey={project.remoteServerId}
      onAction={onAction}
    />
  )
}

/** Lets the user choose which folders on other machines belong to the same project. */
function useEnvironmentsSubmenu(project: Project): ActionSubmenu | undefined {
  const { groups, groupByProjectId } = useProjectGroups()
  const overrides = useProjectGroupStore()
  // A project outside any group gets no submenu, and neither does a home project.
  const own = groupByProjectId.get(project.id)
  if (!own || isHomeProject(project)) return undefined
  // Splitting makes sense only from two members on; a group of one yields no entries.
  const splits = (own.members.length > 1 ? own.members : []).map((member) => ({
    id: `split:${member.id}`,
    label: t('Separate from {machine}', { machine: projectEnvironmentLabel(member) }),
    run: () => overrides.setOverrides(detachProjectFromGroup(overrides, member.id)),
  }))
  // A group should hold at most one folder per environment, so these keys rule out groups to join.
  // If this group covers A and B, one with B and C is left out, while one with just C is offered.
  // The project's own group drops out by the same test.
  const taken = new Set(own.members.map(projectEnvironmentKey))
  const merges = groups
    .filter(
      ({ anchor, members }) =>
        !isHomeProject(anchor) && !members.some((one) => taken.has(projectEnvironmentKey(one))),
    )
    .map((other) => ({
      id: `merge:${other.id}`,
      label: t('Join with {name} ({machines})', {
        name: other.anchor.name,
        machines: other.members.map(projectEnvironmentLabel).join(', '),
      }),
      // When the merge returns nothing, the current overrides are set again, which leaves the
      // grouping as it was.
      run: () => overrides.setOverrides(mergeProjectGroups(overrides, own, other) ?? overrides),
    }))
  const items = [...splits, ...merges]
  return items.length > 0
    ? { type: 'submenu', id: 'environments', label: t('Environments'), icon: <Server />, items }
    : undefined
}
