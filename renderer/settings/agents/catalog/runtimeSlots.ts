import type { NpmPackageQuery } from '../../../composer/registries.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { type Message, t } from '../../../frame/text/t.ts'

/**
 * Returns the command that installs an agent on the project's system, or undefined if there is no known way.
 */
export type InstallCommand = (project: Project) => string | undefined

export type InstallOption = {
  id: string
  installLabel: Message
  installCommand?: InstallCommand
  /**
   * The program that `installCommand` installs. Set if this option installs several of the agent's programs,
   * each in its own way.
   */
  commandRuntimeId?: string
  /** A registry agent that the host installs. If there is also an `installCommand`, that runs first. */
  registryAgentId?: string
}

export type SlotState = {
  installed: boolean
  version?: string | undefined
  installationSource?: string | undefined
}

export type RuntimeSlot = InstallOption & {
  badge: string
  installedTag: Message
  notInstalledTag: Message
  /**
   * The agent setting with which the user selects this program. A host that can't use the setting never runs
   * the program, so it isn't offered there.
   */
  chosenBy?: string
  detect?: (status: AgentStatus) => SlotState
  sourceLabel?: typeof installSourceLabel
  update?: {
    actionLabel: Message
    /** Contains the placeholder `{nextVersion}`. */
    updatedToast: Message
    upToDateToast: Message
    canUpdate: (status: AgentStatus) => boolean
    command: (status: AgentStatus, project: Project, version: string) => string | undefined
    npmPackage: NpmPackageQuery
  }
}

/** An agent that comes as more than one program. */
export type AgentRuntimeSlots = {
  /**
   * Whether the runtimes (programs) are parts of a single agent, which only works if all of them are
   * installed.
   */
  unifiedAgent?: boolean
  separateEnvironmentRows?: boolean
  /**
   * The id of the program whose row in the settings shows the account that the agent uses. Defaults to the
   * first program in `runtimes`.
   */
  accountRuntimeId?: string
  runtimes: readonly RuntimeSlot[]
  bundle: InstallOption
}

export function slotState(slot: RuntimeSlot, status: AgentStatus | undefined): SlotState {
  return (status && (slot.detect?.(status) ?? status.runtimeVariants?.[slot.id])) ?? { installed: false }
}

export function usableRuntimes(slots: AgentRuntimeSlots | undefined, status: AgentStatus | undefined) {
  const { runtimes = [] } = slots ?? {}
  return runtimes.filter(({ chosenBy }) => !chosenBy || !status?.unusedSettings?.includes(chosenBy))
}

/**
 * Lists the ways to install the missing runtimes (the agent's programs), the preferred one first. If all of
 * them are missing, the first one is the bundle, which installs them together.
 */
export function slotInstallOptions(
  slots: AgentRuntimeSlots,
  status: AgentStatus | undefined,
): InstallOption[] {
  const { runtimes, bundle, unifiedAgent } = slots
  const missing = usableRuntimes(slots, status).filter((slot) => !slotState(slot, status).installed)
  if (missing.length < runtimes.length) return missing
  return unifiedAgent ? [bundle] : [bundle, ...missing]
}

export function summarizeRuntimes({ runtimes }: AgentRuntimeSlots, status: AgentStatus): string {
  const installed = runtimes.flatMap((slot) => {
    const { installed, version, installationSource } = slotState(slot, status)
    const source = slot.sourceLabel?.(installationSource)
    return installed
      ? [slot.badge, version && `v${version}`, source && `(${source})`].filter(Boolean).join(' ')
      : []
  })
  return installed.join(' · ') || t('Not installed')
}

export function installSourceLabel(source: string | undefined): string | undefined {
  switch (source) {
    case 'global-npm':
      return t('global npm')
    case 'global-pnpm':
      return t('global pnpm')
    case 'project':
      return t('in the project')
    case 'configured':
      return t('configured location')
    case 'node-path':
      return 'NODE_PATH'
    case 'global-explicit':
    case 'global-inferred':
      return t('global installation')
    default:
      return undefined
  }
}
