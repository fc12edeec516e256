import { setTimeout as wait } from 'node:timers/promises'
import { type Extension, loadExtension } from '../../host/chromium/loadExtension.ts'
import type { PipeClient } from '../../host/chromium/pipeClient.ts'
import type { Target } from './guardWindow.ts'
import { EXTENSIONS_PAGE } from './watchTargets.ts'

export type GlobalShortcut = {
  /** Sets the shortcut, or removes it. Returns whether that worked. */
  use(chord: string | undefined): Promise<boolean>
}

type Options = {
  folder: string
  /** Opens one of the browser's own pages, without showing it. */
  openHidden(address: string): Promise<Target>
  onPress(): void
}

const START_AFTER_MS = 3000
const TRIES = 300

/**
 * A shortcut that works in every program. Browsers only offer such shortcuts to extensions, and only the
 * browser's own page for extensions can change them.
 */
export function createGlobalShortcut(engine: PipeClient, options: Options): GlobalShortcut {
  let starting: Promise<{ extension: Extension; page: Target }> | undefined
  let last: Promise<unknown> = Promise.resolve()
  let current: { chord: string | undefined; isTaken: boolean } = { chord: undefined, isTaken: true }

  async function start() {
    // Wait a while, so that the first window can load without delay.
    await wait(START_AFTER_MS, undefined, { ref: false })
    const extension = await loadExtension(engine, {
      folder: options.folder,
      script: `chrome.commands.onCommand.addListener(() => globalThis.tellPress?.(''))`,
      commands: { quick: { global: true, description: 'Show the quick composer' } },
    })
    extension.on('Runtime.bindingCalled', options.onPress)
    await extension.send('Runtime.enable')
    await extension.send('Runtime.addBinding', { name: 'tellPress' })
    const page = await options.openHidden(EXTENSIONS_PAGE)
    await loaded(page)
    return { extension, page }
  }

  async function change(chord: string | undefined): Promise<boolean> {
    if (chord === current.chord) return current.isTaken
    const { extension, page } = await (starting ??= start().catch((error: unknown) => {
      starting = undefined
      throw error
    }))
    const command = { extensionId: extension.id, commandName: 'quick' }
    const keybinding = chord ? browserChord(chord, process.platform) : ''
    // Set the key first: only extension commands with a key can become system-wide shortcuts.
    for (const update of [{ keybinding }, { scope: 'GLOBAL' }]) {
      await page.send('Runtime.evaluate', {
        expression: `chrome.developerPrivate.updateExtensionCommand(${JSON.stringify({ ...command, ...update })})`,
        awaitPromise: true,
      })
    }
    // The browser reports no error for a shortcut that it doesn't accept, such as one with Ctrl and Alt, so
    // ask which one is set.
    const shortcut = await extension.run<string>(
      `chrome.commands.getAll().then((all) => all.find(({ name }) => name === 'quick').shortcut)`,
    )
    current = { chord, isTaken: (shortcut !== '') === (chord !== undefined) }
    return current.isTaken
  }

  return {
    /** Changes run one after another, so that the last one wins. */
    use(chord) {
      const changing = last.then(() => change(chord))
      last = changing.catch(() => undefined)
      return changing
    },
  }
}

async function loaded(page: Target): Promise<void> {
  for (let tries = 0; tries < TRIES; tries += 1) {
    const { result } = await page.send<{ result: { value: boolean } }>('Runtime.evaluate', {
      expression: `typeof chrome === 'object' && chrome.developerPrivate !== undefined`,
    })
    if (result.value) return
    await wait(100)
  }
  throw new Error("The browser's page about extensions did not open.")
}

const KEY_NAMES: Record<string, string> = {
  ',': 'Comma',
  '.': 'Period',
  ArrowUp: 'Up',
  ArrowDown: 'Down',
  ArrowLeft: 'Left',
  ArrowRight: 'Right',
}

/** Converts a shortcut to the browser's notation. */
export function browserChord(chord: string, platform: NodeJS.Platform): string {
  const names: Record<string, string> =
    platform === 'darwin' ? { ...KEY_NAMES, Ctrl: 'MacCtrl', Meta: 'Command' } : KEY_NAMES
  return chord
    .split(/\+(?!$)/)
    .map((part) => names[part] ?? part)
    .join('+')
}
