/*
 * Renders a select for the machine on the archive page; the caller holds the chosen id and
 * receives changes.
 */
import { Select } from '../../../frame/controls/select/Select.tsx'
import { t } from '../../../frame/text/t.ts'
import { useArchivedMachineOptions } from './useArchivedMachineOptions.tsx'

type Props = { machineId: string; onMachineChange: (machineId: string) => void }

export function ArchivedMachineSelector({ machineId, onMachineChange }: Props) {
  const { options, selectedMachine } = useArchivedMachineOptions(machineId)
  // A single option leaves nothing to choose, and without a selected machine there is no label or
  // value to show.
  if (options.length < 2 || !selectedMachine) return null
  return (
    <Select
      aria-label={t('Machine: {name}', { name: selectedMachine.label })}
      className="w-56 max-w-full"
      options={options}
      value={selectedMachine.id}
      onChange={onMachineChange}
    />
  )
}
