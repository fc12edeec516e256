/*
 * Lets the user choose where a project runs: natively, in a WSL distribution or on a paired
 * machine. All three are expressed as one runtime key, which is the option's id, the selected
 * value and the argument of `onChange`. The field button shows the current choice, which is worked
 * out separately from the list of options.
 */
import { ChevronDown } from 'lucide-react'
import { FieldButton } from '../../frame/controls/FieldButton.tsx'
import { t } from '../../frame/text/t.ts'
import { ComputerIcon, WslIcon } from './MachineIcon.tsx'
import { localEnvironmentLabel } from './machineLabels.ts'
import { MachineMenu } from './MachineMenu.tsx'
import { RemoteServerIcon } from './RemoteServerIcon.tsx'
import { connectionKeyOfRuntimeKey, type RuntimeKey, runtimeKeyOfMachine } from './runtimeKey.ts'
import { type ManageableMachine, useMachineLabel } from './useManageableMachines.ts'
import { useRemoteServerStatuses } from './useProjectMachines.ts'

type Props = {
  runtimeKey: RuntimeKey
  onChange: (key: RuntimeKey) => void
  distros: readonly string[]
  machines: readonly ManageableMachine[]
}

export function ProjectRuntimePicker({ runtimeKey, onChange, distros, machines }: Props) {
  // Without a connection key, the runtime key is treated as a local one. The label hook below
  // still runs in that case, because hooks can't be called conditionally.
  const machineKey = connectionKeyOfRuntimeKey(runtimeKey)
  const machineLabel = useMachineLabel(machineKey)
  const statuses = useRemoteServerStatuses()
  // Keep showing the selected machine, even if it is no longer available.
  const chosen = machineKey
    ? { label: machineLabel, icon: <RemoteServerIcon status={statuses[machineKey] ?? 'offline'} /> }
    : localOption(runtimeKey)
  // Only the first paired machine starts a section, which separates the whole group from the local
  // options.
  const paired = machines.map(({ connectionKey, label, status }, index) => ({
    id: runtimeKeyOfMachine(connectionKey),
    label,
    icon: <RemoteServerIcon status={status} />,
    startsSection: index === 0,
  }))
  return (
    <MachineMenu
      label={t('Environments')}
      placement="bottom start"
      contentClassName="min-w-(--trigger-width)"
      options={[...['native', ...distros].map(localOption), ...paired]}
      value={runtimeKey}
      onSelect={onChange}
      trigger={(onPress) => (
        <FieldButton label={t('Runs in')} icon={chosen.icon} endIcon={<ChevronDown />} onPress={onPress}>
          <span className="truncate">{chosen.label}</span>
        </FieldButton>
      )}
    />
  )
}

/**
 * A local key is "native" or the name of a distribution, and that name is also the label: "Debian"
 * gives the option "Debian" with the WSL icon.
 */
function localOption(id: RuntimeKey) {
  return id === 'native'
    ? { id, label: localEnvironmentLabel({ kind: 'native' }), icon: <ComputerIcon /> }
    : { id, label: id, icon: <WslIcon /> }
}
