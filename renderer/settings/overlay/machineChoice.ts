import { formatMachineKey } from '../../contracts/helpers/machineKey.ts'
import type { Machine } from '../../projects/machines/machine.ts'
import { isHostScopedSection } from '../sections.ts'
import type { SettingsNavigation } from './settingsNavigation.ts'

/** Offline machines can't be edited. The chosen one stays, so that the picker can still name it. */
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
  /** None when the chosen machine is gone. */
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

/** With neither member, the page edits this window's own settings. */
export type HostPageProps = { connectionKey?: string | undefined; unavailable?: boolean | undefined }

/** A machine that is gone makes its page unavailable: what was meant for it must not reach this one. */
export function hostPageProps(machine: Machine | undefined, remoteSession: boolean): HostPageProps {
  if (machine?.desktopId) return { connectionKey: machine.desktopId }
  return { unavailable: machine?.kind !== 'local' || remoteSession }
}

export function crewsMachineKey(machine: Machine | undefined): string {
  if (!machine?.desktopId) return machine?.id ?? 'unavailable'
  return formatMachineKey({ host: 'remote', desktopId: machine.desktopId, env: machine.ref.env })
}
