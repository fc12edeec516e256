import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useKeepHeavyMountedForDisclosure } from '../chrome/useKeepHeavyMountedForDisclosure.ts'

/** Until it has closed; and for as long as a device workspace, which lives inside it, is shown in another window. */
export function useIsSidePanelMounted(isOpen: boolean): boolean {
  const { keepHeavy } = useKeepHeavyMountedForDisclosure(isOpen, { fallbackMs: 300 })
  const holdsDevices = usePanelStore(
    (state) => state.deviceWorkspaceThreadId !== null && state.deviceWorkspaceDetached,
  )
  return keepHeavy || holdsDevices
}
