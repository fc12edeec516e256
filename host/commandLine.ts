import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { StartError } from './startError.ts'

export type CommandLine = { openBrowser: boolean; port: number; dataDir: string; switches: string[] }

const DEFAULT_PORT = 4780

/**
 * Parses the host's options. `more` lists additional boolean options, and `switches` contains those of them
 * that were given.
 */
export function parseCommandLine(args: string[], more: readonly string[] = []): CommandLine {
  let values
  try {
    values = parseArgs({
      args,
      options: {
        ...Object.fromEntries(more.map((name) => [name, { type: 'boolean' } as const])),
        'no-open': { type: 'boolean', default: false },
        port: { type: 'string', default: String(DEFAULT_PORT) },
        data: { type: 'string' },
      },
    }).values
  } catch (error) {
    throw new StartError(
      `${(error as Error).message.split('. ')[0]}. The options are ${more.map((name) => `--${name}, `).join('')}--no-open, --port NUMBER and --data FOLDER.`,
    )
  }
  const port = Number(values.port)
  if (!/^\d+$/.test(values.port) || port > 65535) {
    throw new StartError(`--port takes a number from 0 (any free port) to 65535, not "${values.port}".`)
  }
  const switches = more.filter((name) => name in values)
  return { openBrowser: !values['no-open'], port, dataDir: resolve(values.data ?? usualDataDir()), switches }
}

/** The platform's usual folder for application data. */
function usualDataDir(): string {
  const { APPDATA, XDG_DATA_HOME } = process.env
  if (process.platform === 'win32') return join(APPDATA ?? join(homedir(), 'AppData', 'Roaming'), 'Quorvane')
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support', 'Quorvane')
  return join(XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'quorvane')
}
