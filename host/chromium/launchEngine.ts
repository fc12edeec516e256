import { spawn } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, readlinkSync, unlinkSync, writeFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { endGroup, endWithHost, groupEnds, OWN_GROUP } from '../processGroup.ts'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import { isRecord } from '../../renderer/contracts/helpers/isRecord.ts'
import { parseJson } from '../../renderer/contracts/helpers/parseJson.ts'
import { createPipeClient, type RelayingClient } from './pipeClient.ts'

export type EngineOptions = {
  program: string
  /**
   * The folder of the browser's profile. Never the user's own profile, because programs that control the
   * browser through its debugging pipe can read all of it.
   */
  profileDir: string
  /** The page of the first window. Without it, the browser has no windows and only draws pages. */
  address?: string
  extraFlags?: readonly string[]
  /** Environment variables, added to the host's own. */
  env?: Record<string, string>
}

export type Engine = RelayingClient & {
  version: string
  /** Resolves when the browser and all its processes have exited, for whatever reason. */
  ended: Promise<void>
  /** Whether the browser has failed or was killed. False if it was closed or has lost its display. */
  hasCrashed(): boolean
  close(): Promise<void>
}

/** No browser is installed, it didn't start, or its window didn't open. The message is a sentence for the user. */
export class EngineError extends Error {
  override name = 'EngineError'
}

const ANSWER_LIMIT_MS = 30_000
const CLOSE_LIMIT_MS = 5000

/**
 * Starts a browser. It quits when its pipe closes, so it can't outlive the program that started it, even if
 * that is killed.
 */
export async function launchEngine(options: EngineOptions): Promise<Engine> {
  removeStaleProfileLock(options.profileDir)
  forbidLookingAhead(options.profileDir)
  const flags = engineFlags(options, { platform: process.platform, isRoot: process.getuid?.() === 0 })
  const child = spawn(options.program, flags, {
    ...OWN_GROUP,
    env: { ...process.env, ...options.env },
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  })
  endWithHost(child)
  let fault: Error | undefined
  child.once('error', (error) => (fault = error))
  const ended = new Promise((resolve) => child.once('exit', resolve).once('error', resolve)).then(
    async () => {
      // The browser's helper processes still write to the profile, so wait for them.
      await groupEnds(child, 1000)
      endGroup(child)
    },
  )
  const pipe = createPipeClient(child.stdio[3] as Writable, child.stdio[4] as Readable)
  const killAfter = (ms: number) => setTimeout(() => endGroup(child), ms)

  const silence = killAfter(ANSWER_LIMIT_MS)
  const answer = await Promise.race([pipe.send<{ product: string }>('Browser.getVersion'), ended])
    .catch(() => undefined)
    .finally(() => clearTimeout(silence))
  if (!answer) {
    endGroup(child)
    if (fault) throw new EngineError(`${options.program} could not be started (${fault.message}).`)
    throw new EngineError(
      `${options.program} did not answer. It needs a display, and its remote debugging must not be blocked by a policy.`,
    )
  }
  return {
    ...pipe,
    version: answer.product.split('/').at(-1)!,
    ended,
    // A killed browser has a signal instead of an exit code. It exits with 0 both when it is closed and when
    // its display is lost, so neither counts as a crash.
    hasCrashed: () => child.signalCode !== null || Boolean(child.exitCode),
    async close() {
      const patience = killAfter(CLOSE_LIMIT_MS)
      ignoreFailure(pipe.send('Browser.close'))
      await ended
      clearTimeout(patience)
    },
  }
}

/**
 * Removes the lock that a killed browser has left in its profile, if the lock names another computer. Many
 * computers change their name with the network, and the next browser would ask the user whether another
 * computer is using the profile. None is, because only one host at a time can use this data folder.
 */
export function removeStaleProfileLock(profileDir: string): void {
  const lock = join(profileDir, 'SingletonLock')
  try {
    if (!readlinkSync(lock).startsWith(`${hostname()}-`)) unlinkSync(lock)
  } catch {
    // There is no lock to remove.
  }
}

/** The browser's setting for never preloading pages. */
const NEVER = 2

/**
 * Disables preloading. Pages can name sites to which the browser should connect in advance, and it does so
 * even if the page's security policy forbids connections. A page could leak an agent's data in the name of
 * such a site.
 */
function forbidLookingAhead(profileDir: string): void {
  const folder = join(profileDir, 'Default')
  const path = join(folder, 'Preferences')
  const stored = existsSync(path) ? parseJson(readFileSync(path, 'utf8')) : undefined
  const settings = isRecord(stored) ? stored : {}
  const net = isRecord(settings.net) ? settings.net : {}
  if (net.network_prediction_options === NEVER) return
  mkdirSync(folder, { recursive: true })
  writeFileSync(path, JSON.stringify({ ...settings, net: { ...net, network_prediction_options: NEVER } }))
}

/**
 * Browser features to disable. All except `Translate` preload hidden pages for an address bar. This takes
 * seconds, and our windows have no address bar.
 */
const UNWANTED_FEATURES = [
  'Translate',
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxFullPopup',
  'InitialWebUI',
  'PreloadTopChromeWebUI',
]

export function engineFlags(
  { profileDir, address, extraFlags = [] }: Omit<EngineOptions, 'program'>,
  { platform, isRoot }: { platform: NodeJS.Platform; isRoot: boolean },
): string[] {
  return [
    '--remote-debugging-pipe',
    `--user-data-dir=${profileDir}`,
    ...(address === undefined ? ['--headless=new'] : [`--app=${address}`]),
    '--no-first-run',
    '--no-default-browser-check',
    '--hide-crash-restore-bubble',
    '--disable-background-networking',
    '--disable-sync',
    // Local storage, such as the user's drafts, would otherwise reach the disk only after a minute, and be
    // lost if the browser is killed.
    '--enable-aggressive-domstorage-flushing',
    `--disable-features=${UNWANTED_FEATURES.join()}`,
    ...(platform === 'linux' ? ['--class=Quorvane'] : []),
    // The sandbox refuses to start for root.
    ...(isRoot ? ['--no-sandbox', '--test-type'] : []),
    ...extraFlags,
  ]
}
