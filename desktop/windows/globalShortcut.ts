import { setTimeout as wait } from 'node:timers/promises'
import { type Extension, loadExtension } from '../../host/chromium/loadExtension.ts'
import type { PipeClient } from '../../host/chromium/pipeClient.ts'
import type { Target } from './guardWindow.ts'
import { EXTENSIONS_PAGE } from './watchTargets.ts'

export type GlobalShortcut = {
  /** Answers whether it works from now on; without a chord, whether none does. */
  use(chord: string | undefined): Promise<boolean>
}

type Options = {
  folder: string
  /** Opens a page of the browser's own that nobody sees. */
  openHidden(address: string): Promise<Target>
  onPress(): void
}

const START_AFTER_MS = 3000
const TRIES = 300

/**
 * A key that works in every program. Only extensions have one, and only the browser's own page about extensions changes
 * it.
 */
export function createGlobalShortcut(engine: PipeClient, options: Options): GlobalShortcut {
  let starting: Promise<{ extension: Extension; page: Target }> | undefined
  let last: Promise<unknown> = Promise.resolve()
  let current: { chord: string | undefined; isTaken: boolean } = { chord: undefined, isTaken: true }

  async function start() {
    // What the first window needs comes first.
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
    // A command without a key has no scope that could be set, so the key comes first.
    for (const update of [{ keybinding }, { scope: 'GLOBAL' }]) {
      await page.send('Runtime.evaluate', {
        expression: `chrome.developerPrivate.updateExtensionCommand(${JSON.stringify({ ...command, ...update })})`,
        awaitPromise: true,
      })
    }
    // Of a chord that the browser doesn't take, such as one with Ctrl and Alt, it says nothing.
    const shortcut = await extension.run<string>(
      `chrome.commands.getAll().then((all) => all.find(({ name }) => name === 'quick').shortcut)`,
    )
    current = { chord, isTaken: (shortcut !== '') === (chord !== undefined) }
    return current.isTaken
  }

  return {
    /** One after the other: the last chord is the one that counts. */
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

/** As browsers write it. */
export function browserChord(chord: string, platform: NodeJS.Platform): string {
  const names: Record<string, string> =
    platform === 'darwin' ? { ...KEY_NAMES, Ctrl: 'MacCtrl', Meta: 'Command' } : KEY_NAMES
  return chord
    .split(/\+(?!$)/)
    .map((part) => names[part] ?? part)
    .join('+')
}
