/*
 * Draws two parts of the move dialog: the project with the machine it goes to, and chips for the
 * files and the branch that move along. Neither keeps state of its own; a newly chosen machine
 * goes back to the parent as the id of its project member.
 */
import { FolderGit2, GitBranch } from 'lucide-react'
import type { ReactNode } from 'react'
import type { ThreadTransferAnswerTo } from '../../contracts/records/threads/threadTransfer.ts'
import { t } from '../../frame/text/t.ts'
import { ENVIRONMENT_CHIP, ENVIRONMENT_CHIP_ICON } from '../../projects/groups/environmentChip.ts'
import { ProjectEnvironmentMenu } from '../../projects/groups/ProjectEnvironmentMenu.tsx'
import { ProjectIcon } from '../../projects/icons/ProjectIcon.tsx'
import { MachineIcon } from '../../projects/machines/MachineIcon.tsx'
import {
  useProjectMachineResolver,
  useProjectRemoteInfo,
} from '../../projects/machines/useProjectMachines.ts'
import type { TransferDestination } from './transferTargets.ts'

type DestinationProps = {
  destination: TransferDestination
  all: readonly TransferDestination[]
  isDisabled: boolean
  onChoose: (memberId: string) => void
}

/**
 * A single destination shows as a plain chip, because there is nothing to choose. With more, the
 * menu is filtered to `all`, so it can't offer a project that isn't a possible destination. While
 * disabled, `inert` keeps both pointer and keyboard away from the whole row.
 */
export function MoveDestination({ destination, all, isDisabled, onChoose }: DestinationProps) {
  const { member, target } = destination
  const { machine } = useProjectMachineResolver()(member)
  return (
    <div inert={isDisabled} className="flex min-w-0 items-center gap-2">
      <ProjectIcon project={member} remote={useProjectRemoteInfo(member)} showEnvironment={false} />
      <span className="truncate font-medium">{member.name}</span>
      {all.length === 1 ? (
        <span className={ENVIRONMENT_CHIP}>
          <MachineIcon machine={machine} className={ENVIRONMENT_CHIP_ICON} />
          <span className="truncate">{machine.label || target.label}</span>
        </span>
      ) : (
        <ProjectEnvironmentMenu
          currentProjectId={member.id}
          filterProject={(id) => all.some((one) => one.member.id === id)}
          onSelect={onChoose}
        />
      )}
    </div>
  )
}

/**
 * Derived from the answer to the describe step, so it follows that contract. The case without git
 * is excluded, and callers must check for it first.
 */
type GitFacts = NonNullable<ThreadTransferAnswerTo<{ kind: 'describe'; threadId: string }>['source']['git']>

/** Shows which files and which branch move to the other host with the thread. */
export function MoveWorkChips({ git }: { git: GitFacts }) {
  // A missing or zero `changedFiles` gives the plain worktree text, and a thread without a branch
  // says so.
  return (
    <div className="flex flex-wrap gap-1">
      <Chip label={t('Files')} icon={<FolderGit2 className={ENVIRONMENT_CHIP_ICON} />}>
        {t(git.changedFiles ? 'With uncommitted changes' : 'Worktree')}
      </Chip>
      <Chip label={t('Branch')} icon={<GitBranch className={ENVIRONMENT_CHIP_ICON} />}>
        {git.branch ?? t('No branch')}
      </Chip>
    </div>
  )
}

/**
 * The label is only for screen readers, since the icon carries the same meaning visually.
 */
function Chip({ label, icon, children }: { label: string; icon: ReactNode; children: string }) {
  return (
    <span className={ENVIRONMENT_CHIP}>
      {icon}
      <span className="sr-only">{label}</span>
      <span className="truncate">{children}</span>
    </span>
  )
}
