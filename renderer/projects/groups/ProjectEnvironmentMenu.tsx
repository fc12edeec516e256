/*
 * Finds the group of the current project, keeps the members the user may switch to, and resolves
 * each one to its machine. The number of entries that remain decides the form: a lone entry gives
 * a plain label or nothing, two give a chip that switches directly, and more give a menu. Both
 * interactive forms end in `choose`, which either reports the project to `onSelect` or moves the
 * draft with the remaining props as its options.
 */
import { ChevronDown } from 'lucide-react'
import { Button } from 'react-aria-components/Button'
import { isHomeProject, isHomeProjectId, type Project } from '../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'
import { useActiveWorkspaceProjectFilter } from '../../state/selectors/workspaces.ts'
import { type Machine, machineShortLabel } from '../machines/machine.ts'
import { MachineIcon } from '../machines/MachineIcon.tsx'
import { remoteServerStatusLabel } from '../machines/machineLabels.ts'
import { MachineMenu } from '../machines/MachineMenu.tsx'
import { useProjectMachineResolver } from '../machines/useProjectMachines.ts'
import { ENVIRONMENT_CHIP, ENVIRONMENT_CHIP_ICON, INTERACTIVE_ENVIRONMENT_CHIP } from './environmentChip.ts'
import { type MoveDraftOptions, moveDraftToGroupMember } from './moveDraftToGroupMember.ts'
import { useProjectGroup } from './useProjectGroups.ts'

export type ProjectEnvironmentMenuProps = MoveDraftOptions & {
  currentProjectId: string
  /** If set, selecting a project calls this instead of moving the user's draft to that project. */
  onSelect?: (projectId: string) => void
  /**
   * Narrows the projects offered as targets. The current project stays listed even if this returns
   * false for it.
   */
  filterProject?: (projectId: string) => boolean
}

/** Shows on which machine a draft will run, and lets the user move it to the same project on another one. */
export function ProjectEnvironmentMenu({
  currentProjectId,
  onSelect,
  filterProject,
  ...move
}: ProjectEnvironmentMenuProps) {
  const hasHomeScope = useSharedSettingsStore((settings) => settings.homeScopeEnabled)
  const members = useProjectGroup(currentProjectId)?.members ?? []
  const isInWorkspace = useActiveWorkspaceProjectFilter()
  const machineFor = useProjectMachineResolver()

  // The home project may be offered although it is disabled, but it still has to pass the
  // workspace and caller filters.
  const isOffered = (project: Project) =>
    (!project.disabled || isHomeProject(project)) &&
    isInWorkspace(project) &&
    (filterProject?.(project.id) ?? true)
  // The current project skips the filters because the chip has to show its machine. Without it,
  // `current` would be undefined and nothing would be rendered.
  const entries = members
    .filter((project) => project.id === currentProjectId || isOffered(project))
    .map(machineFor)
  const current = entries.find(({ project }) => project.id === currentProjectId)
  if (!current || (isHomeProjectId(currentProjectId) && !hasHomeScope)) return null

  function choose(projectId: string) {
    // Picking the machine that is already selected must neither call `onSelect` nor start a move.
    if (projectId === currentProjectId) return
    if (onSelect) onSelect(projectId)
    else moveDraftToGroupMember(currentProjectId, projectId, move)
  }

  const { machine } = current
  // Comparing by identity works because `current` was taken from this same array.
  const other = entries.find((entry) => entry !== current)
  if (!other) {
    // With nowhere else to go, the machine is worth a label only if it isn't the local one.
    return machine.ref.host === 'local' ? null : (
      <span data-project-environment="" className={ENVIRONMENT_CHIP}>
        <MachineIcon machine={machine} className={ENVIRONMENT_CHIP_ICON} />
        <span className="truncate">{machine.label}</span>
      </span>
    )
  }
  // With two entries there is nothing to choose between, so a press goes straight to the other
  // one. The chip shows the current machine, but is disabled by the status of the other.
  if (entries.length === 2) {
    return (
      <Chip
        machine={machine}
        isDisabled={other.machine.status === 'offline'}
        onPress={() => choose(other.project.id)}
      />
    )
  }
  // Offline machines stay visible but disabled. Spreading `false` adds no property, so an online
  // machine gets no hint.
  return (
    <MachineMenu
      label={t('Choose a machine')}
      placement="bottom start"
      value={currentProjectId}
      onSelect={choose}
      options={entries.map((entry) => ({
        id: entry.project.id,
        label: machineShortLabel(entry.machine),
        icon: <MachineIcon machine={entry.machine} />,
        isDisabled: entry.machine.status === 'offline',
        ...(entry.machine.status !== 'online' && { hint: remoteServerStatusLabel(entry.machine.status) }),
      }))}
      trigger={(onPress) => <Chip machine={machine} hasMenu onPress={onPress} />}
    />
  )
}

type ChipProps = { machine: Machine; hasMenu?: boolean; isDisabled?: boolean; onPress: () => void }

function Chip({ machine, hasMenu, ...button }: ChipProps) {
  const currentLabel = machineShortLabel(machine)
  return (
    <Button
      {...button}
      aria-label={t('Machine: {currentLabel}', { currentLabel })}
      className={INTERACTIVE_ENVIRONMENT_CHIP}
    >
      <MachineIcon machine={machine} className={ENVIRONMENT_CHIP_ICON} />
      <span className="truncate">{currentLabel}</span>
      {hasMenu && <ChevronDown aria-hidden className={ENVIRONMENT_CHIP_ICON} />}
    </Button>
  )
}
