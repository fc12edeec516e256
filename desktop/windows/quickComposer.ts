import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import {
  DEFAULT_KEYBINDINGS,
  keybindingChordForPlatform,
  QUICK_COMPOSER_SHORTCUT_UNAVAILABLE,
  QUICK_COMPOSER_TOGGLE_COMMAND,
  type KeybindingsFile,
} from '../../renderer/contracts/settings/keybindings.ts'
import type { QuickComposerLaunch } from '../../renderer/contracts/shell/windows.ts'
import type { Windows } from './openWindows.ts'
import type { ShellWindow } from './shellWindow.ts'

export type QuickComposer = ReturnType<typeof createQuickComposer>

/** The quick composer's window. It is created on first use, and later only hidden and shown. */
export function createQuickComposer(windows: () => Windows, hasGlobalKeys: boolean) {
  const waiting: QuickComposerLaunch[] = []
  let isMainReady = false
  let bindings = DEFAULT_KEYBINDINGS
  let isSuspended = false
  let presses = 0

  function handOver() {
    if (!isMainReady) return
    for (const launch of waiting.splice(0)) windows().main.deliver('onQuickComposerSubmit', launch)
  }

  function tellChords() {
    const chords = isSuspended ? [] : toggleChords(bindings)
    // While the user records a shortcut, `chords` is empty, which releases the shortcut for the whole system.
    // The settings page then gets all keys.
    ignoreFailure(takeEverywhere(chords[0]))
    for (const { link } of windows().all()) link?.send('quickComposerChords', chords)
  }

  /**
   * Registers the shortcut for the whole system, if that is supported. Must not be called before there are
   * windows.
   */
  const takeEverywhere = async (chord: string | undefined) => hasGlobalKeys && windows().shortcut.use(chord)

  const hide = async () => windows().find('quickComposer')?.minimize()

  return {
    hide,
    tellChords,
    async toggle(pressedIn?: ShellWindow) {
      const press = (presses += 1)
      const window = windows().find('quickComposer')
      // Whether the user is in another window. The quick composer may then be behind that window, so bring it
      // to the front instead of hiding it.
      const isInBack = pressedIn ? pressedIn !== window : window && !(await window.hasFocus())
      if (!window || isInBack || (await window.isMinimized())) {
        await windows().show('quickComposer')
        // Do nothing if the user has pressed the shortcut again, because the window is then being hidden.
        if (press === presses) window?.link?.send('onQuickComposerShown')
      } else if (window.link?.hears('onQuickComposerDismissRequested')) {
        // Let the page decide when to close, because it may be sending a message.
        window.link.send('onQuickComposerDismissRequested')
      } else await hide()
    },
    submit(launch: QuickComposerLaunch) {
      waiting.push(launch)
      handOver()
    },
    setMainReady(isReady: boolean) {
      isMainReady = isReady
      handOver()
    },
    useBindings(file: KeybindingsFile) {
      bindings = file
      tellChords()
    },
    /**
     * Call before saving shortcuts. Throws if the new shortcut of the quick composer can't work in every
     * program.
     */
    async tryBindings(file: KeybindingsFile) {
      const [chord] = toggleChords(file)
      if (!hasGlobalKeys || chord === toggleChords(bindings)[0]) return
      // Accept the shortcut if the system supports no global ones at all: it still works in our windows.
      if (await takeEverywhere(chord).catch(() => true)) return
      tellChords()
      throw new Error(`${QUICK_COMPOSER_SHORTCUT_UNAVAILABLE}: ${chord} can't work in every program.`)
    },
    suspendChords(suspended: boolean) {
      isSuspended = suspended
      tellChords()
    },
  }
}

function toggleChords(file: KeybindingsFile): string[] {
  const entriesOf = ({ keybindings }: KeybindingsFile) =>
    keybindings.filter(({ command }) => command === QUICK_COMPOSER_TOGGLE_COMMAND)
  const own = entriesOf(file)
  return (own.length > 0 ? own : entriesOf(DEFAULT_KEYBINDINGS)).flatMap(
    (entry) => keybindingChordForPlatform(entry, process.platform) ?? [],
  )
}
