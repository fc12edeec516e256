import { formatMachineKey } from '../../contracts/helpers/machineKey.ts'
import type { Machine } from '../../projects/machines/machine.ts'
import { isHostScopedSection } from '../sections.ts'
import type { SettingsNavigation } from './settingsNavigation.ts'

/**
 * Leaves out offline machines, which can't be edited. Keeps the selected one, so that the picker can show its
 * name.
 */
export function selectableSettingsMachines<Entry extends Machine>(
  machines: readonly Entry[],
  keptId?: string,
): Entry[] {
  return machines.filter(({ id, status }) => status !== 'offline' || id === keptId)
}

export const nativeMachines = <Entry extends Machine>(machines: readonly Entry[]): Entry[] =>
  machines.filter(({ ref }) => ref.env.kind === 'native')

export type MachineChoice<Entry> = {
  candidates: Entry[]
  chosenId: string
  /** Undefined if the selected machine no longer exists. */
  machine: Entry | undefined
  hasSelector: boolean
}

export function machineChoiceFor<Entry extends Machine>(
  {
    section,
    hostMachineId,
    crewsMachineId,
  }: Pick<SettingsNavigation, 'section' | 'hostMachineId' | 'crewsMachineId'>,
  machines: readonly Entry[],
  remoteSession: boolean,
): MachineChoice<Entry> {
  const chosenId = section === 'crews' ? crewsMachineId : hostMachineId
  const candidates =
    section === 'crews' ? selectableSettingsMachines(machines, chosenId) : nativeMachines(machines)
  return {
    candidates,
    chosenId,
    machine: candidates.find(({ id }) => id === chosenId),
    hasSelector: isHostScopedSection(section, remoteSession) && candidates.some(({ id }) => id !== chosenId),
  }
}

/**
 * Identifies the host whose settings a page edits. If both fields are missing, that is this window's own
 * host.
 */
export type HostPageProps = { connectionKey?: string | undefined; unavailable?: boolean | undefined }

/**
 * Returns the host that a page edits. If the selected machine no longer exists, the page is unavailable, so
 * that changes meant for that machine never reach this one.
 */
export function hostPageProps(machine: Machine | undefined, remoteSession: boolean): HostPageProps {
  if (machine?.desktopId) return { connectionKey: machine.desktopId }
  return { unavailable: machine?.kind !== 'local' || remoteSession }
}

export function crewsMachineKey(machine: Machine | undefined): string {
  if (!machine?.desktopId) return machine?.id ?? 'unavailable'
  return formatMachineKey({ host: 'remote', desktopId: machine.desktopId, env: machine.ref.env })
}
