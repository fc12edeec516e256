import { useEffect } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { keybindingChordForPlatform } from '../../contracts/settings/keybindings.ts'
import { isSideChatOrThreadWindow, readBridge } from '../../runtime/bridge.ts'
import { buildWhenClauseContext } from '../commands/buildWhenClauseContext.ts'
import { isCommandEnabled, runCommand } from '../commands/command.ts'
import { listCommands } from '../commands/listCommands.ts'
import { evaluateWhenClause } from '../commands/whenClause.ts'
import { keybindingFromEvent, normalizeKeybinding } from './keyChords.ts'
import { isShortcutCaptureActive } from './shortcutCapture.ts'
import { useKeybindingStore } from './useKeybindingStore.ts'

/** The one place where key presses become commands. It hears them before any element does. */
export function useKeybindingDispatcher(): void {
  useEffect(() => {
    ignoreFailure(useKeybindingStore.getState().load()) // The default bindings stay.
    window.addEventListener('keydown', dispatchKey, true)
    return () => window.removeEventListener('keydown', dispatchKey, true)
  }, [])
}

function dispatchKey(event: KeyboardEvent): void {
  if (isShortcutCaptureActive()) return
  const platform = readBridge()?.platform ?? 'linux'
  const chord = keybindingFromEvent(event, platform)
  const bindings = useKeybindingStore
    .getState()
    .keybindings.filter(
      (binding) =>
        normalizeKeybinding(keybindingChordForPlatform(binding, platform) ?? '', platform) === chord,
    )
  // Typing ends here, before the context and the commands are worked out.
  if (bindings.length === 0) return
  const context = buildWhenClauseContext(event.target)
  if (context.paletteOpen) return
  // A thread's or side chat's own window has nothing for the others to act on.
  const commands = listCommands().filter(({ id }) => id === 'find.open' || !isSideChatOrThreadWindow())
  for (const binding of bindings) {
    const command = commands.find(({ id }) => id === binding.command)
    if (!command || !evaluateWhenClause(binding.when, context) || !isCommandEnabled(command, context))
      continue
    event.preventDefault()
    event.stopPropagation()
    return runCommand(command, binding.args)
  }
}
