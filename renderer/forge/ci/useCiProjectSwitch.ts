import type { Project } from '../../contracts/records/projects/project.ts'
import { groupProjectsByGroup, type ProjectGroupBucket } from '../../projects/groups/buildProjectGroups.ts'
import { preferredGroupMember, useProjectGroupStore } from '../../projects/groups/useProjectGroupStore.ts'
import { useProjectGroups } from '../../projects/groups/useProjectGroups.ts'
import { compareProjectSwitchOrder } from '../../projects/groups/useProjectSwitchGroups.ts'
import type { MachineEntry } from '../../projects/machines/machine.ts'
import { useProjectMachineResolver } from '../../projects/machines/useProjectMachines.ts'

export type CiProjectSwitch = ReturnType<typeof useCiProjectSwitch>

/**
 * Returns the projects whose runs can be shown, and the machines of the selected one. A project that is on
 * several machines is a single entry.
 */
export function useCiProjectSwitch(
  activeProjects: readonly Project[],
  selectedProject: Project,
  onSelect: (projectId: string) => void,
) {
  const entries = groupProjectsByGroup(activeProjects.toSorted(compareProjectSwitchOrder), useProjectGroups())
  const machineFor = useProjectMachineResolver()
  const isSelected = ({ id }: Pick<Project, 'id'>) => id === selectedProject.id
  const currentEntry = entries.find(({ members }) => members.some(isSelected))
  const machines: MachineEntry[] = (currentEntry?.members ?? [selectedProject]).map(machineFor)

  function select(projectId: string): void {
    useProjectGroupStore.getState().markProjectUsed(projectId)
    onSelect(projectId)
  }

  return {
    entries,
    currentEntry,
    machines,
    machineFor,
    /** Whether any entry in the list needs to show its machine. */
    showMachineSlot: entries.some(
      ({ members }) => members.length > 1 || members.some((one) => machineFor(one).machine.kind !== 'local'),
    ),
    /**
     * Returns the project whose icon and name represent a list entry, which may consist of several copies of
     * the project.
     */
    entryProject: ({ members }: ProjectGroupBucket) => members.find(isSelected) ?? members[0],
    selectProject(entryId: string): void {
      const entry = entries.find(({ id }) => id === entryId)
      const member = entry && entry !== currentEntry ? preferredGroupMember(entry) : undefined
      if (member) select(member.id)
    },
    selectMachine(projectId: string): void {
      if (projectId !== selectedProject.id) select(projectId)
    },
  }
}
