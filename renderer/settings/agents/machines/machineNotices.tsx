/*
 * Renders the short notices about machines in the agent settings: that the shown machine is
 * offline, or that an agent needs attention on other machines. The latter come with a button that
 * changes the shared machine selection, so the settings switch to that machine.
 */
import { TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '../../../frame/controls/Button.tsx'
import { t } from '../../../frame/text/t.ts'
import { useOnlineGeneration } from '../../../remote/servers/useOnlineGeneration.ts'
import type { SettingsMachine } from './buildSettingsMachines.ts'
import { useSettingsMachines, useSettingsMachineSelectionStore } from './useSettingsMachines.ts'

export function OfflineMachineNotice({ machine }: { machine: SettingsMachine }) {
  // The page's own host always has the status "online" in a browser, so check its connection, too.
  const isAway = useOnlineGeneration(machine.desktopId) === undefined && machine.ref.host === 'local'
  // The connection only counts for a machine with a `desktopId`. A local machine without one has
  // no connection to check, and would otherwise be reported as offline.
  if (machine.status !== 'offline' && !(machine.desktopId && isAway)) return null
  return <p className="text-xs text-muted">{t('{machine} is offline.', { machine: machine.label })}</p>
}

/**
 * Goes through the current machines and not through `machineIds`, so the notices follow the order
 * of the machine list, and ids that are no longer listed are left out.
 */
export function OtherMachinesNeedingAttention({ machineIds }: { machineIds: readonly string[] }) {
  const select = useSettingsMachineSelectionStore((state) => state.setSelectedMachine)
  return useSettingsMachines()
    .filter(({ id }) => machineIds.includes(id))
    .map(({ id, label: machine }) => (
      <div key={id} className="flex items-center justify-between gap-4">
        <WarningNote>{t('This agent needs attention on {machine}.', { machine })}</WarningNote>
        <Button size="sm" variant="ghost" onPress={() => select(id)}>
          {t('Show {machine}', { machine })}
        </Button>
      </div>
    ))
}

/**
 * The icon is hidden from screen readers, because the text beside it already carries the message.
 */
export function WarningNote({ children }: { children: ReactNode }) {
  return (
    <span className="inline-flex items-center gap-1 text-xs font-normal text-foreground">
      <TriangleAlert aria-hidden className="size-3.5 shrink-0 text-warning" />
      {children}
    </span>
  )
}
