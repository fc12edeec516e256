import { devicePlatform } from '../../runtime/bridge.ts'
import { keybindingLabelForCommand } from './keyChords.ts'
import { useKeybindingStore } from './useKeybindingStore.ts'

/** A command's first chord as the user reads it; empty when it has none. */
export function useKeybindingLabel(commandId: string): string {
  return useKeybindingStore(({ keybindings }) =>
    keybindingLabelForCommand(commandId, keybindings, devicePlatform()),
  )
}
