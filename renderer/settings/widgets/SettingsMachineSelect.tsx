/*
 * Lets the user choose one machine from a list, by id in the select and as the full entry for the
 * caller. Offline machines stay listed but can't be chosen, and connecting ones can.
 */
import { leavePage } from '../../frame/controls/leavePage.ts'
import { Select } from '../../frame/controls/select/Select.tsx'
import { t } from '../../frame/text/t.ts'
import { type Machine, machineShortLabel } from '../../projects/machines/machine.ts'
import { MachineIcon } from '../../projects/machines/MachineIcon.tsx'

type Props<Entry> = { machines: readonly Entry[]; value: string; onChange: (machine: Entry) => void }

export function SettingsMachineSelect<Entry extends Machine>({ machines, value, onChange }: Props<Entry>) {
  // Undefined if `value` matches no machine. The accessible name is then just "Machine".
  const selected = machines.find(({ id }) => id === value)
  function handleChange(id: string) {
    const chosen = machines.find((machine) => machine.id === id)
    // An id without a machine is ignored. The change goes to `leavePage` as a callback instead of
    // being made here directly.
    if (chosen) leavePage(() => onChange(chosen))
  }
  return (
    <Select
      aria-label={selected ? t('Machine: {machine}', { machine: machineShortLabel(selected) }) : t('Machine')}
      className="w-56 max-w-full"
      value={value}
      options={machines.map((machine) => ({
        id: machine.id,
        label: machineShortLabel(machine),
        icon: <MachineIcon machine={machine} />,
        isDisabled: machine.status === 'offline',
        ...(machine.status === 'connecting' && { detail: t('Connecting…') }),
      }))}
      onChange={handleChange}
    />
  )
}
