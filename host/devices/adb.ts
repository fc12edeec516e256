import { execFile } from 'node:child_process'
import { findExecutable } from '../agents/findExecutable.ts'
import { HostError } from '../http/hostError.ts'
import { userEnvironment } from '../terminals/userEnvironment.ts'

const MAX_RUN_MS = 20_000
const MAX_OUTPUT_BYTES = 64 * 1024 * 1024

export type Adb = (args: readonly string[], signal?: AbortSignal) => Promise<Buffer>

/** The user's own `adb`, which knows their devices and emulators. */
export function findAdb(path: string): Adb | undefined {
  const program = findExecutable('adb', path)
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

/** `adb` joins its arguments into one line for the device's own shell, so each value has to be quoted for that. */
export const quoteForDevice = (value: string): string => `'${value.replaceAll("'", String.raw`'\''`)}'`
