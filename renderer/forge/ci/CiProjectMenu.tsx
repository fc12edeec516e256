/*
 * Lets the user switch the CI page to another project, or to the same project on another machine.
 * Both menus read their entries from the project switch that is passed in and report a choice back
 * to it, so the selection isn't stored here. The one piece of local state is whether the project
 * menu is open. A machine is chosen by the id of the project on it, which is why both menus deal
 * in project ids.
 */
import { ChevronDown } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { Project } from '../../contracts/records/projects/project.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { OptionChoice } from '../../frame/controls/optionLists.tsx'
import { ResponsiveMenuSurface } from '../../frame/controls/ResponsiveMenuSurface.tsx'
import { useResponsiveMenuMode } from '../../frame/controls/useResponsiveMenuMode.ts'
import { t } from '../../frame/text/t.ts'
import { ProjectIcon } from '../../projects/icons/ProjectIcon.tsx'
import { machineShortLabel } from '../../projects/machines/machine.ts'
import { MachineIcon } from '../../projects/machines/MachineIcon.tsx'
import { MachineMenu } from '../../projects/machines/MachineMenu.tsx'
import { ProjectConnectionIndicator } from '../../projects/machines/ProjectConnectionIndicator.tsx'
import { useProjectRemoteInfoResolver } from '../../projects/machines/useProjectMachines.ts'
import type { CiProjectSwitch } from './useCiProjectSwitch.ts'

type Props = { selectedProject: Project; projectSwitch: CiProjectSwitch }

/** Selects the project whose CI runs are shown, and the machine if the project is on several. */
export function CiProjectMenu({ selectedProject, projectSwitch }: Props) {
  const [isOpen, setOpen] = useState(false)
  // In mobile mode, the trigger opens the surface through its own onPress. Otherwise it gets no
  // handler, and isOpen changes through onOpenChange.
  const { mobile } = useResponsiveMenuMode()
  const remoteInfoOf = useProjectRemoteInfoResolver()
  const { entries, currentEntry, machineFor } = projectSwitch
  const label = t('Switch project')
  const iconOf = (project: Project) => (
    <ProjectIcon project={project} remote={remoteInfoOf(project)} showEnvironment={false} />
  )
  // An entry without a project is dropped, because flatMap flattens the empty array to nothing.
  // For example, three entries of which one has no project give two options.
  const options = entries.flatMap((entry) => {
    const project = projectSwitch.entryProject(entry)
    const trailing = <ProjectConnectionIndicator members={entry.members} machineFor={machineFor} />
    return project ? { id: entry.id, label: project.name, icon: iconOf(project), trailing } : []
  })
  return (
    <div className="flex min-w-0 flex-wrap items-center gap-1">
      <ResponsiveMenuSurface
        isPicker
        isOpen={isOpen}
        onOpenChange={setOpen}
        label={label}
        placement="bottom start"
        contentClassName="max-w-80 min-w-52"
        dialogClassName="p-0"
        trigger={
          <Button
            variant="ghost"
            aria-label={`${label}: ${selectedProject.name}`}
            className="min-w-0 shrink gap-1.5 px-2"
            onPress={mobile ? () => setOpen(true) : undefined}
          >
            {iconOf(selectedProject)}
            <span className="truncate">{selectedProject.name}</span>
            <ChevronDown aria-hidden className="size-3.5 shrink-0 text-muted" />
          </Button>
        }
      >
        <OptionChoice
          inSheet={mobile}
          label={label}
          options={options}
          value={currentEntry?.id}
          onSelect={(id) => {
            // The surface is controlled, so it stays open after a choice unless it is closed here.
            setOpen(false)
            projectSwitch.selectProject(id)
          }}
        />
      </ResponsiveMenuSurface>
      {projectSwitch.showMachineSlot && (
        <CiMachineMenu selectedProject={selectedProject} projectSwitch={projectSwitch} />
      )}
    </div>
  )
}

/**
 * Shows on which machine the selected project is. If it is on two machines, a click switches to the other
 * one. If it is on more, a click opens a menu.
 */
function CiMachineMenu({ selectedProject, projectSwitch: { machines, selectMachine } }: Props) {
  // Each item pairs a machine with the project that is on it, so the project's id is enough to
  // find the current machine.
  const current = machines.find(({ project }) => project.id === selectedProject.id)
  // Splits the rest to tell the cases apart. With machines A, B and C and A as the current one,
  // other is B and more is [C]. With A and B, more is empty. With A alone, other is undefined.
  const [other, ...more] = machines.filter((entry) => entry !== current)
  // The selected project may not be in the list. Then there is no machine to name, and the filter
  // above has removed nothing.
  if (!current) return null
  const currentLabel = machineShortLabel(current.machine)
  const content = (
    <>
      <MachineIcon machine={current.machine} className="size-3.5" />
      <span className="truncate">{currentLabel}</span>
    </>
  )
  // With a single machine there is nothing to switch to, so the label is plain text and not a
  // button.
  if (!other) {
    return (
      <span data-project-environment="" className="flex min-w-0 items-center gap-1.5 px-2 text-xs text-muted">
        {content}
      </span>
    )
  }
  // Shared by the two clickable cases, which look the same and differ in what a press does: switch
  // at once, or open the menu.
  const button = (onPress: () => void, end?: ReactNode) => (
    <Button
      size="sm"
      variant="ghost"
      aria-label={t('Machine: {currentLabel}', { currentLabel })}
      className="min-w-0 text-muted"
      onPress={onPress}
    >
      {content}
      {end}
    </Button>
  )
  const chevron = <ChevronDown aria-hidden className="size-3.5 shrink-0" />
  // Passes the id of the project on the other machine, the same kind of id that the options of the
  // menu below carry.
  if (more.length === 0) return button(() => selectMachine(other.project.id), chevron)
  return (
    <MachineMenu
      label={t('Choose a machine')}
      placement="bottom end"
      value={selectedProject.id}
      onSelect={selectMachine}
      options={machines.map(({ machine, project }) => ({
        id: project.id,
        label: machineShortLabel(machine),
        icon: <MachineIcon machine={machine} />,
      }))}
      trigger={(open) => button(open, chevron)}
    />
  )
}
