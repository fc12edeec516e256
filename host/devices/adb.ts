import { execFile, spawn, type ChildProcess } from 'node:child_process'
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'
import { findExecutable } from '../agents/findExecutable.ts'
import { HostError } from '../http/hostError.ts'
import { endWithHost, OWN_GROUP } from '../processGroup.ts'
import { userEnvironment } from '../terminals/userEnvironment.ts'

const MAX_RUN_MS = 20_000
const MAX_OUTPUT_BYTES = 64 * 1024 * 1024

export type Adb = (args: readonly string[], signal?: AbortSignal) => Promise<Buffer>

/** Returns the user's own `adb`, which is connected to their devices and emulators. */
export function findAdb(path: string): Adb | undefined {
  const program = findExecutable('adb', [path, ...toolFolders()].join(delimiter))
  if (!program) return undefined
  return (args, signal) =>
    new Promise((resolve, reject) => {
      const options = {
        encoding: 'buffer' as const,
        timeout: MAX_RUN_MS,
        maxBuffer: MAX_OUTPUT_BYTES,
        env: userEnvironment(),
        windowsHide: true,
        signal,
      }
      execFile(program, [...args], options, (error, output, errors) => {
        if (!error) return resolve(output)
        const reason = errors
          .toString('utf8')
          .trim()
          .split('\n')
          .at(-1)
          ?.replace(/^(?:adb: )?error: /, '')
        reject(new HostError(502, 'device_failed', reason || 'The device did not answer.', { cause: error }))
      })
    })
}

/** Returns the folders in which Android Studio installs `adb`. It doesn't add them to the PATH. */
function toolFolders(): string[] {
  const { ANDROID_HOME, ANDROID_SDK_ROOT, LOCALAPPDATA } = process.env
  const usual = [
    ['Library', 'Android', 'sdk'],
    ['Android', 'Sdk'],
  ].map((names) => join(homedir(), ...names))
  const places = [
    ANDROID_HOME,
    ANDROID_SDK_ROOT,
    ...usual,
    LOCALAPPDATA && join(LOCALAPPDATA, 'Android', 'Sdk'),
  ]
  return places.flatMap((sdk) => (sdk ? join(sdk, 'platform-tools') : []))
}

/** Starts an `adb` process without a time limit. The caller has to end it with `endGroup`. */
export function startAdb(path: string, args: readonly string[]): ChildProcess {
  const program = findExecutable('adb', [path, ...toolFolders()].join(delimiter))
  if (!program) throw noAdb()
  const child = spawn(program, [...args], {
    env: userEnvironment(),
    stdio: ['pipe', 'pipe', 'ignore'],
    windowsHide: true,
    ...OWN_GROUP,
  })
  child.on('error', () => undefined)
  endWithHost(child)
  return child
}

export const noAdb = () =>
  new HostError(501, 'no_adb', 'Install the Android platform tools (adb) to use devices.')

/** Quotes a value for the device's shell, because `adb` joins its arguments into one command line. */
export const quoteForDevice = (value: string): string => `'${value.replaceAll("'", String.raw`'\''`)}'`
