/*
 * Shows which project a draft belongs to and offers a menu for moving the draft elsewhere. The
 * menu lists groups of projects, not single ones, so choosing an entry first finds the group's
 * preferred member and then moves the draft to it. The component doesn't store the new project
 * itself. It only knows the current one through its prop, so the shown name changes when the
 * parent passes another id. A second menu beside it gets the same move options.
 */
import { ChevronDown, House } from 'lucide-react'
import { useState } from 'react'
import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { OptionChoice } from '../../frame/controls/optionLists.tsx'
import { ResponsiveMenuSurface } from '../../frame/controls/ResponsiveMenuSurface.tsx'
import { useResponsiveMenuMode } from '../../frame/controls/useResponsiveMenuMode.ts'
import { t } from '../../frame/text/t.ts'
import {
  type MoveDraftOptions,
  moveDraftToGroupMember,
} from '../../projects/groups/moveDraftToGroupMember.ts'
import { ProjectEnvironmentMenu } from '../../projects/groups/ProjectEnvironmentMenu.tsx'
import { preferredGroupMember } from '../../projects/groups/useProjectGroupStore.ts'
import { useProjectSwitchGroups } from '../../projects/groups/useProjectSwitchGroups.ts'
import { ProjectIcon } from '../../projects/icons/ProjectIcon.tsx'
import { ProjectConnectionIndicator } from '../../projects/machines/ProjectConnectionIndicator.tsx'
import { projectLabel } from '../../projects/projectLabel.ts'
import {
  useProjectMachineResolver,
  useProjectRemoteInfoResolver,
} from '../../projects/machines/useProjectMachines.ts'
import { useProject } from '../../state/selectors/records.ts'

/**
 * The move options are collected by the rest parameter below and passed on unchanged, so a new
 * option needs no change in this component.
 */
type Props = MoveDraftOptions & { currentProjectId: string; variant: 'hero' | 'compact' }

/** Shows the draft's project, and moves the draft to another one. */
export function DraftProjectSwitcher({ currentProjectId, variant, ...move }: Props) {
  const [isOpen, setOpen] = useState(false)
  // In the mobile mode the button opens the menu through its own press handler. Otherwise it has
  // none, and opening is left to the menu surface.
  const { mobile } = useResponsiveMenuMode()
  const project = useProject(currentProjectId)
  const groups = useProjectSwitchGroups()
  const remoteInfoOf = useProjectRemoteInfoResolver()
  const machineFor = useProjectMachineResolver()
  const isCurrent = ({ id }: Project) => id === currentProjectId
  // Looks through the group's own member list if there is one, and through the entry's members
  // otherwise. The current project is thus found even if the entry's list doesn't contain it.
  const current = groups.find(({ group, members }) => (group?.members ?? members).some(isCurrent))
  // Compares by identity with the entry found above. If the only group is the current one, this is
  // false, so the button is disabled and has no arrow. If the current project is in no group, a
  // single group is enough to switch.
  const canSwitch = groups.some((group) => group !== current)
  const label = t('Switch project')
  const isHero = variant === 'hero'

  const name = project ? projectLabel(project) : t('No project')
  const iconOf = (shown: Project) =>
    isHomeProject(shown) ? (
      <House className="size-4" />
    ) : (
      <ProjectIcon project={shown} remote={remoteInfoOf(shown)} showEnvironment={false} />
    )

  function select(groupId: string): void {
    // Closes the menu before anything else, so it also closes when the user picks the current
    // entry again.
    setOpen(false)
    const group = groups.find(({ id }) => id === groupId)
    // The current group gives no member, so choosing it doesn't move the draft to a sibling
    // project. A group without a preferred member also changes nothing.
    const member = group && group !== current ? preferredGroupMember(group) : undefined
    if (member) moveDraftToGroupMember(currentProjectId, member.id, move)
  }

  const options = groups.flatMap(({ id, members, environments }) => {
    // Prefers the draft's own project to the first member, so that the current entry carries the
    // same label as the button.
    const entry = members.find(isCurrent) ?? members[0]
    const trailing = <ProjectConnectionIndicator members={environments} machineFor={machineFor} />
    // The empty array makes flatMap drop a group without members, which has neither label nor icon
    // to show.
    return entry ? { id, label: projectLabel(entry), icon: iconOf(entry), trailing } : []
  })
  return (
    <div className={`flex min-w-0 items-center gap-1 ${isHero ? 'justify-center' : ''}`}>
      <ResponsiveMenuSurface
        isPicker
        isOpen={isOpen}
        onOpenChange={setOpen}
        label={label}
        placement={isHero ? 'bottom' : 'bottom end'}
        contentClassName="max-w-80 min-w-52"
        dialogClassName="p-0"
        trigger={
          <Button
            variant="ghost"
            aria-label={`${label}: ${name}`}
            isDisabled={!canSwitch}
            className={`min-w-0 shrink gap-1.5 px-2 font-normal opacity-100 ${isHero ? 'text-base text-muted hover:text-foreground' : ''}`}
            onPress={mobile ? () => setOpen(true) : undefined}
          >
            {!isHero && project && iconOf(project)}
            <span className="truncate">{name}</span>
            {canSwitch && <ChevronDown aria-hidden className="size-3.5 shrink-0 text-muted" />}
          </Button>
        }
      >
        <OptionChoice
          inSheet={mobile}
          label={label}
          options={options}
          value={current?.id}
          onSelect={select}
        />
      </ResponsiveMenuSurface>
      <ProjectEnvironmentMenu currentProjectId={currentProjectId} {...move} />
    </div>
  )
}
