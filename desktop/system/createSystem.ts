import { statSync } from 'node:fs'
import { homedir } from 'node:os'
import { resolve } from 'node:path'
import { checkFolder } from '../../host/files/silentFolders.ts'
import { parseUrl } from '../../renderer/contracts/helpers/parseUrl.ts'
import type { CommandRunner } from './runCommand.ts'
import { systemCommands, type Command } from './systemCommands.ts'

export type System = ReturnType<typeof createSystem>

/** The addresses that may be opened. Other schemes start any program that has registered them. */
const SAFE_SCHEMES = new Set(['http:', 'https:', 'mailto:'])

const RETURN_MS = 5000

/** What the desktop shell needs from the operating system. */
export function createSystem(runner: CommandRunner, platform = process.platform) {
  const commands = systemCommands(platform)
  const start = (command: Command) =>
    runner.start(command).catch((cause: NodeJS.ErrnoException) => {
      if (!cause.code) throw cause
      throw new Error(`The program ${command.program} could not be started.`, { cause })
    })
  let opened = { address: '', at: 0 }
  return {
    /**
     * Whether this link was opened just now, and the system has passed it back to us. macOS opens links in
     * the browser that is already running, which may be the one that shows our windows. Opening the link
     * again would repeat this forever.
     */
    isReturned: (address: string) =>
      platform === 'darwin' && address === opened.address && Date.now() - opened.at < RETURN_MS,
    async openExternal(address: string) {
      const url = parseUrl(address)
      if (!url || !SAFE_SCHEMES.has(url.protocol))
        throw new Error('Only web and mail addresses can be opened.')
      opened = { address: url.href, at: Date.now() }
      await start(commands.openAddress(url.href))
    },
    openFolder: (path: string) => start(commands.openFolder(resolve(path))),
    openFile: (path: string) => start(commands.openFile(resolve(path))),
    reveal: (path: string) => start(commands.reveal(resolve(path))),
    async openMicrophoneSettings() {
      if (!commands.microphoneSettings)
        throw new Error('Allow the microphone in the sound settings of your system.')
      await start(commands.microphoneSettings)
    },
    async pickFolder(wanted?: string): Promise<string | null> {
      const exists =
        wanted &&
        (await checkFolder(wanted)) === 'there' &&
        statSync(wanted, { throwIfNoEntry: false })?.isDirectory()
      const dialogs = commands.pickFolder(exists ? resolve(wanted) : homedir())
      for (const dialog of dialogs) {
        const printed = await runner.ask(dialog).catch(() => undefined)
        if (printed === undefined) continue
        const folder = printed.replace(/\r?\n$/, '')
        return folder ? resolve(folder) : null
      }
      const programs = dialogs.map(({ program }) => program).join(' or ')
      const message = `No folder dialog was found. Install ${programs}.`
      throw Object.assign(new Error(message), { code: 'no_folder_dialog' })
    },
    keepAwake: (what: 'system' | 'display') => runner.hold(commands.keepAwake(what)),
  }
}
