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
  /** Ours alone, never the user's own: whoever holds the pipe reads all of a profile. */
  profileDir: string
  /** What the first window shows. Without it there are no windows: pages are drawn for others to show. */
  address?: string
  extraFlags?: readonly string[]
  /** Beside our own. */
  env?: Record<string, string>
}

export type Engine = RelayingClient & {
  version: string
  /** Resolves when the browser and all its processes are gone, for whatever reason. */
  ended: Promise<void>
  /** Whether it has ended without anybody wanting that. */
  hasCrashed(): boolean
  close(): Promise<void>
}

/** Why the browser could not be started, as a sentence. */
export class EngineError extends Error {
  override name = 'EngineError'
}

const ANSWER_LIMIT_MS = 30_000
const CLOSE_LIMIT_MS = 5000

/** The browser ends by itself when its pipe closes, so it doesn't outlive even a killed shell. */
export async function launchEngine(options: EngineOptions): Promise<Engine> {
  freeProfile(options.profileDir)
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
      // Its helpers write the last of the profile.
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
      `${options.program} did not answer. It needs a display, and no policy may forbid its remote debugging.`,
    )
  }
  return {
    ...pipe,
    version: answer.product.split('/').at(-1)!,
    ended,
    // One that was killed has no code. It has one of 0 also when its screen is gone.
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
 * A browser that was killed leaves its lock, which names this computer. Many get another name with another network, and
 * the next browser would wait for somebody to say that the profile is free. It is: the host holds the folder around it.
 */
export function freeProfile(profileDir: string): void {
  const lock = join(profileDir, 'SingletonLock')
  try {
    if (!readlinkSync(lock).startsWith(`${hostname()}-`)) unlinkSync(lock)
  } catch {
    // There is none.
  }
}

/** As the browser's settings call it when no page is to be fetched ahead. */
const NEVER = 2

/**
 * A browser connects to the sites that a page hints at, and no policy of that page forbids it: what an agent has read could leave
 * in a site's name, without a press.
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

/** All but the first load hidden pages for an address bar that our windows don't have, which takes seconds. */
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
    // Else what a page stores locally, such as drafts, is on the disk a minute later, and lost with a killed program.
    '--enable-aggressive-domstorage-flushing',
    `--disable-features=${UNWANTED_FEATURES.join()}`,
    ...(platform === 'linux' ? ['--class=Quorvane'] : []),
    // The sandbox refuses to start for root.
    ...(isRoot ? ['--no-sandbox', '--test-type'] : []),
    ...extraFlags,
  ]
}
