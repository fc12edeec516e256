import { devicePlatform } from '../../runtime/bridge.ts'
import { keybindingLabelForCommand } from './keyChords.ts'
import { useKeybindingStore } from './useKeybindingStore.ts'

/** Returns a command's first key combination as shown to the user, or an empty string. */
export function useKeybindingLabel(commandId: string): string {
  return useKeybindingStore(({ keybindings }) =>
    keybindingLabelForCommand(commandId, keybindings, devicePlatform()),
  )
}
