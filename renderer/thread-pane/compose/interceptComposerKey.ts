import type { KeyboardEvent } from 'react'
import { composerShortcutAction } from '../../composer/composerShortcutAction.ts'
import {
  type ComposerActionContext,
  runComposerControlAction,
} from '../../composer/controls/runComposerControlAction.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { callHost, devicePlatform } from '../../runtime/bridge.ts'
import { useKeybindingStore } from '../../shell/keys/useKeybindingStore.ts'
import { reportCommandFailure } from '../../threads/actions/outcomes/reportCommandFailure.ts'
import { isComposing } from '../../frame/util/isComposing.ts'
import { hasModifier, stopKey } from '../requests/formKit/handleOptionKeys.ts'
import { commandLetter } from '../../contracts/helpers/commandLetter.ts'

export type ComposerKeyContext = ComposerActionContext & {
  thread: Thread
  /**
   * Does the opposite of Enter: queues the message if Enter sends it to the working agent at once, or the
   * other way round.
   */
  onSubmitOtherwise: () => void
  /**
   * Moves the focus to the agent's request. Returns false if there is none, or if the composer isn't empty.
   */
  onFocusRequest: () => boolean
  handleSlashListKey: (event: KeyboardEvent) => boolean
  handleHistoryKey: (event: KeyboardEvent) => boolean
}

/** Handles a key before the editor does. Returns whether the key was handled. */
export function interceptComposerKey(event: KeyboardEvent, context: ComposerKeyContext): boolean {
  if (context.thread.presentationMode === 'terminal') {
    return context.handleSlashListKey(event) || forwardToTerminal(event, context.thread)
  }
  if (event.key === 'Enter' && isComposing(event)) return true
  if (event.key === 'Enter' && isCommandChord(event)) {
    event.preventDefault()
    context.onSubmitOtherwise()
    return true
  }
  const action = composerShortcutAction(event, useKeybindingStore.getState().keybindings, devicePlatform())
  // Shift+Tab is already used for the mode, so the up arrow moves the focus to the agent's request.
  const isUp = event.key === 'ArrowUp' && !hasModifier(event)
  // A held key would step through all modes, so its repeated events are ignored.
  const isTaken = action && (event.repeat || runComposerControlAction(action, context))
  if (isTaken || (isUp && context.onFocusRequest())) {
    stopKey(event)
    return true
  }
  return context.handleSlashListKey(event) || context.handleHistoryKey(event)
}

const isCommandChord = ({ ctrlKey, metaKey, shiftKey, altKey }: KeyboardEvent) =>
  (ctrlKey || metaKey) && !shiftKey && !altKey

/** Forwards the keys with which agents switch modes in their own interface. */
function forwardToTerminal(event: KeyboardEvent, { id, status }: Thread): boolean {
  const isBackTab = event.key === 'Tab' && event.shiftKey && !event.ctrlKey && !event.metaKey
  const isControlT = isCommandChord(event) && commandLetter(event) === 't'
  if (status === 'inactive' || status === 'launching' || (!isBackTab && !isControlT)) return false
  stopKey(event)
  callHost('writeTerminal', { threadId: id, data: isBackTab ? '\x1b[Z' : '\x14' }).catch(reportCommandFailure)
  return true
}
