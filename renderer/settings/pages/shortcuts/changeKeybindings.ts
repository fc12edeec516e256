/*
 * Runs a change to the keybindings as one keyed action that loads, edits and saves, and turns a
 * failure into a toast. The error isn't thrown again, so the promise also resolves when nothing
 * was saved.
 */
import {
  type KeybindingEntry,
  QUICK_COMPOSER_SHORTCUT_UNAVAILABLE,
} from '../../../contracts/settings/keybindings.ts'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { runKeyedAction } from '../../../remote/keyedActions.ts'
import { useKeybindingStore } from '../../../shell/keys/useKeybindingStore.ts'

/**
 * Changes the user's keybindings. Loads the file first and stops if that fails, so that an unreadable file is
 * never overwritten.
 */
export async function changeKeybindings(
  change: (bindings: readonly KeybindingEntry[]) => KeybindingEntry[],
): Promise<void> {
  // This is the getter, not a snapshot. Calling it again after the load gives the change the list
  // just loaded instead of an older one.
  const store = useKeybindingStore.getState
  try {
    const work = async () => {
      await store().load()
      await store().save(change(store().keybindings))
    }
    await runKeyedAction('keybindings', work, { queue: true })
  } catch (error) {
    // The code is searched for within the message, so text around it doesn't matter.
    const isTaken = error instanceof Error && error.message.includes(QUICK_COMPOSER_SHORTCUT_UNAVAILABLE)
    if (isTaken)
      toast.danger(t("The system didn't accept this shortcut for the quick composer. Choose another."))
    else showFailure(error, { title: t("The shortcuts couldn't be saved.") })
  }
}
