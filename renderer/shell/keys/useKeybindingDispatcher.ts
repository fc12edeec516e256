import { useEffect } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import {
  DEFAULT_KEYBINDINGS,
  type KeybindingEntry,
  keybindingChordForPlatform,
} from '../../contracts/settings/keybindings.ts'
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

/** Runs the commands of key presses, for the whole window. Handles a key before any element does. */
export function useKeybindingDispatcher(): void {
  useEffect(() => {
    // If the host doesn't answer, the bindings stay as they are.
    const load = () => ignoreFailure(useKeybindingStore.getState().load())
    load()
    // Another window may have changed the bindings, so load them again.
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
  // Return early for normal typing, because the checks below are more expensive.
  if (bindings.length === 0) return
  const context = buildWhenClauseContext(event.target)
  const isWriting = context.inputFocus || context.editorFocus || context.terminalFocus
  if (context.paletteOpen || (isWriting && typesText(event))) return
  if (context.composerFocus && bindings.some(isChosenForComposer)) return
  const commands = listCommands().filter(({ id }) => isForThisWindow(id))
  for (const binding of bindings) {
    const command = commands.find(({ id }) => id === binding.command)
    if (!command || !evaluateWhenClause(binding.when, context) || !isCommandEnabled(command, context))
      continue
    event.preventDefault()
    event.stopPropagation()
    // Ignore the repeated events of a held key. Otherwise, one long press could archive many threads, or open
    // many tabs.
    if (event.repeat && !MOVES_ALONG.test(command.id)) return
    // Don't change the panes while a dialog has the focus. The dialog may belong to a pane, and would close
    // with it and lose the text that the user has typed.
    const isInDialog = event.target instanceof Element && event.target.closest(DIALOG)
    if (isInDialog && (command.inPanes || CHANGES_PANES.test(command.id))) return
    return runCommand(command, binding.args)
  }
}

/**
 * Whether the user has given these keys to a command of the composer. It then handles them itself, even if
 * they are also the default keys of another command.
 */
const isChosenForComposer = (binding: KeybindingEntry) =>
  binding.command.startsWith('composer.') &&
  !DEFAULT_KEYBINDINGS.keybindings.some((other) => isSameData(other, binding))

/**
 * Whether this window can run the command. Most commands need the main window, because the others have no
 * palette, and nothing that a command could change.
 */
function isForThisWindow(commandId: string): boolean {
  if (commandId === 'find.open') return true
  if (readBridge()?.windowKind === 'browser') return commandId.startsWith('browser.')
  return !isSideChatOrThreadWindow()
}
