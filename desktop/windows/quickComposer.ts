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

/** The quick composer's window: made on first use, then only hidden and shown. */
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
    // Whoever records a chord must get it, too.
    ignoreFailure(takeEverywhere(chords[0]))
    for (const { link } of windows().all()) link?.send('quickComposerChords', chords)
  }

  /** Not before the windows are there, and not where the system lets nobody have such keys. */
  const takeEverywhere = async (chord: string | undefined) => hasGlobalKeys && windows().shortcut.use(chord)

  const hide = async () => windows().find('quickComposer')?.minimize()

  return {
    hide,
    tellChords,
    async toggle(pressedIn?: ShellWindow) {
      const press = (presses += 1)
      const window = windows().find('quickComposer')
      // Behind the window that the user is in, it can be open and out of sight.
      const isInBack = pressedIn ? pressedIn !== window : window && !(await window.hasFocus())
      if (!window || isInBack || (await window.isMinimized())) {
        await windows().show('quickComposer')
        // Who has pressed again by now wants it gone, and the page would take this for a new showing.
        if (press === presses) window?.link?.send('onQuickComposerShown')
      } else if (window.link?.hears('onQuickComposerDismissRequested')) {
        // The page decides: it may be in the middle of a send.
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
    /** Before they are saved: fails where the chord can't work in every program. */
    async tryBindings(file: KeybindingsFile) {
      const [chord] = toggleChords(file)
      if (!hasGlobalKeys || chord === toggleChords(bindings)[0]) return
      // Where there are no such keys at all, the chord still works in our windows.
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
