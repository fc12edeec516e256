/*
 * Shows the control that selects the machine for a settings page. `MachineControl` tests its cases
 * in order and the first match decides, so the special sections must come before the general
 * rules. The `Suspense` around it keeps a control that is still loading from suspending the page
 * above.
 */
import { Suspense } from 'react'
import { useSettingsHostStore } from '../../remote/browserClient/useSettingsHostStore.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import type { SettingsMachine } from '../agents/machines/buildSettingsMachines.ts'
import { SettingsMachineSelector } from '../agents/machines/SettingsMachineSelector.tsx'
import { isInAgentsTree, MACHINE_SELECTOR_SECTIONS, type SettingsSectionId } from '../sections.ts'
import { SettingsBottomBar } from '../widgets/SettingsBottomBar.tsx'
import { SettingsMachineSelect } from '../widgets/SettingsMachineSelect.tsx'
import type { MachineChoice } from './machineChoice.ts'
import { ArchivedMachineBar, type ArchivedMachineProps, UsageHostSelector } from './sectionPages.ts'

type Props = {
  section: SettingsSectionId
  choice: MachineChoice<SettingsMachine>
  onChoose: (machineId: string) => void
  archivedMachineProps: ArchivedMachineProps
}

/** The bar below a page in which the user selects the machine to edit, if there are several. */
export function SectionMachineBar(props: Props) {
  return (
    <SettingsBottomBar>
      <Suspense>
        <MachineControl {...props} />
      </Suspense>
    </SettingsBottomBar>
  )
}

function MachineControl({ section, choice, onChoose, archivedMachineProps }: Props) {
  const { candidates, chosenId, hasSelector } = choice
  // The archive has its own choice of machine, passed in `archivedMachineProps`, so `choice` plays
  // no part here.
  if (section === 'archived') return <ArchivedMachineBar {...archivedMachineProps} />
  // On the `agents` page this returns `false`, which renders nothing and skips the cases below.
  if (isInAgentsTree(section)) return section !== 'agents' && <SettingsMachineSelector />
  if (hasSelector)
    return (
      <SettingsMachineSelect machines={candidates} value={chosenId} onChange={({ id }) => onChoose(id)} />
    )
  if (section === 'usage' && !isRemoteHttpWebsocketTransport()) return <UsageHostSelector />
  // Only a remote client gets past this line, and only in a listed section. With fewer than two
  // candidates there is nothing to choose.
  if (!isRemoteHttpWebsocketTransport() || !MACHINE_SELECTOR_SECTIONS.has(section) || candidates.length < 2)
    return null
  // In a browser, `local` is the host that the whole window uses. Selecting another machine switches the
  // window to that machine's host.
  return (
    <SettingsMachineSelect
      machines={candidates}
      value="local"
      onChange={({ desktopId }) => desktopId && useSettingsHostStore.getState().choose(desktopId)}
    />
  )
}
