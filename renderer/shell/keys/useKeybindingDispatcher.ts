import { useEffect } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { keybindingChordForPlatform } from '../../contracts/settings/keybindings.ts'
import { devicePlatform, isSideChatOrThreadWindow, readBridge } from '../../runtime/bridge.ts'
import { buildWhenClauseContext } from '../commands/buildWhenClauseContext.ts'
import { isCommandEnabled, runCommand } from '../commands/command.ts'
import { listCommands } from '../commands/listCommands.ts'
import { evaluateWhenClause } from '../commands/whenClause.ts'
import { keybindingFromEvent, normalizeKeybinding, typesText } from './keyChords.ts'
import { isShortcutCaptureActive } from './shortcutCapture.ts'
import { useKeybindingStore } from './useKeybindingStore.ts'

const MOVES_ALONG = /\.(next|previous)$/
const CHANGES_PANES = /^(pane|thread|chat)\./
const DIALOG = '.modal__backdrop, .alert-dialog__backdrop'

/** The one place where key presses become commands. It hears them before any element does. */
export function useKeybindingDispatcher(): void {
  useEffect(() => {
    // Without an answer, the bindings stay as they are.
    const load = () => ignoreFailure(useKeybindingStore.getState().load())
    load()
    // Another window may have changed them.
    window.addEventListener('focus', load)
    window.addEventListener('keydown', dispatchKey, true)
    return () => {
      window.removeEventListener('focus', load)
      window.removeEventListener('keydown', dispatchKey, true)
    }
  }, [])
}

function dispatchKey(event: KeyboardEvent): void {
  if (isShortcutCaptureActive()) return
  const platform = devicePlatform()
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
  const isWriting = context.inputFocus || context.editorFocus || context.terminalFocus
  if (context.paletteOpen || (isWriting && typesText(event))) return
  const commands = listCommands().filter(({ id }) => isForThisWindow(id))
  for (const binding of bindings) {
    const command = commands.find(({ id }) => id === binding.command)
    if (!command || !evaluateWhenClause(binding.when, context) || !isCommandEnabled(command, context))
      continue
    event.preventDefault()
    event.stopPropagation()
    // A key that is held would archive thread after thread, and open tab after tab.
    if (event.repeat && !MOVES_ALONG.test(command.id)) return
    // A dialog may belong to what is beneath it, and would go with it, together with what was typed.
    const isInDialog = event.target instanceof Element && event.target.closest(DIALOG)
    if (isInDialog && (command.inPanes || CHANGES_PANES.test(command.id))) return
    return runCommand(command, binding.args)
  }
}

/** Windows beside the main one have nothing for most commands to act on, and no palette that could be closed again. */
function isForThisWindow(commandId: string): boolean {
  if (commandId === 'find.open') return true
  if (readBridge()?.windowKind === 'browser') return commandId.startsWith('browser.')
  return !isSideChatOrThreadWindow()
}
