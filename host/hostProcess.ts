import { spawnSync } from 'node:child_process'
import { createWriteStream, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { isatty } from 'node:tty'
import { openInBrowser } from './openInBrowser.ts'
import { ERROR_DETAILS_SEPARATOR } from '../renderer/contracts/wire/names.ts'
import { projectRoot } from './projectRoot.ts'
import { endForGood } from './endForGood.ts'
import { systemKeyStore } from './secrets/keyStore.ts'
import { damagedAtStart, diskFullAtStart, StartError } from './startError.ts'
import { isDamage, isDiskFull } from './store/diskFailure.ts'
import { followProxy } from './proxy/followProxy.ts'
import { startHost, type HostOptions, type RunningHost } from './startHost.ts'

/* What a program that is a host does with its terminal, with windows or without. */

const log = (area: string, message: string) =>
  console.error(`[${area}] ${message.replace(ERROR_DETAILS_SEPARATOR, '\n')}`)

/** Ends with one sentence where the start fails for a reason that the user can mend. */
export async function runProgram(start: () => Promise<void>): Promise<void> {
  // Whoever reads the output may leave first; people's work goes on.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => undefined)
  endForGood()
  try {
    await start()
    neverWaitForTerminal()
  } catch (error) {
    console.error(error instanceof StartError ? error.message : describeUnforeseen(error))
    // Not left to Node: what was started by then would go on as half a host, and hold the data folder.
    process.exit(1)
  }
}

/** For the person who started it. What helps to mend it is in a file, which a report can come with. */
function describeUnforeseen(error: unknown): string {
  const { message, stack } = error instanceof Error ? error : new Error(String(error))
  const file = join(tmpdir(), `quorvane-start-${process.pid}.txt`)
  const sentence = `Quorvane couldn't start: ${message}`
  try {
    writeFileSync(file, stack ?? message, { mode: 0o600, flag: 'wx' })
    return `${sentence}\nDetails are in ${file}`
  } catch {
    return sentence
  }
}

/**
 * Node writes to a terminal while everything else stands still: after Ctrl+S there, or behind an SSH connection that sleeps,
 * all agents would. Only now, since a start that fails ends at once, and must have said why.
 */
function neverWaitForTerminal(): void {
  // Its terminals take no plain bytes.
  if (process.platform === 'win32') return
  for (const stream of [process.stdout, process.stderr]) {
    if (!stream.isTTY) continue
    // In a thread: Node can't take the waiting out of a terminal that belongs to another account, as after `su`.
    const aside = createWriteStream('', { fd: stream.fd, autoClose: false }).on('error', () => undefined)
    stream._write = (chunk, encoding, done) => {
      aside.write(chunk, encoding)
      done()
    }
  }
}

export function appVersion(): string {
  return (JSON.parse(readFileSync(join(projectRoot(), 'package.json'), 'utf8')) as { version: string })
    .version
}

/** A host that serves the built client. */
export async function launchHost(
  options: Pick<HostOptions, 'dataDir' | 'port' | 'agentPath'>,
): Promise<RunningHost> {
  const clientDir = join(projectRoot(), 'dist', 'client')
  const keyStore = systemKeyStore()
  await followProxy()
  return startHost({ ...options, clientDir, appVersion: appVersion(), keyStore, log }).catch(
    (error: unknown) => {
      throw explain(error, options)
    },
  )
}

export async function offerToBrowser(
  pairingLink: () => string | Promise<string>,
  { openBrowser, dataDir }: { openBrowser: boolean; dataDir: string },
): Promise<void> {
  if (openBrowser) openInBrowser(await pairingLink(), dataDir)
  // Also then: a browser in a sandbox may not read the page that leads it here.
  console.log(`Open this link to connect a browser: ${await pairingLink()}`)
}

/** Turns what the system says into a sentence with a way out. */
function explain(error: unknown, { port, dataDir }: { port: number; dataDir: string }): unknown {
  const { code } = error as NodeJS.ErrnoException
  if (code === 'EADDRINUSE') {
    return new StartError(
      `Port ${port} is taken, perhaps by a Quorvane that runs already. Stop that program, or choose another port with --port.`,
    )
  }
  if (code === 'EACCES' && port > 0 && port < 1024)
    return new StartError(`Port ${port} needs special rights. Choose another with --port.`)
  if (isDiskFull(error)) return diskFullAtStart()
  if (isDamage(error)) return damagedAtStart(join(dataDir, 'quorvane.sqlite'), (error as Error).message)
  if (code && ['EACCES', 'EPERM', 'EROFS', 'ENOTDIR', 'EEXIST', 'ENOENT'].includes(code)) {
    return new StartError(`The data folder ${dataDir} cannot be written. Choose another with --data.`)
  }
  return error
}

/** Agents and windows have limits of their own. What waits for a disk or a program that is stuck has none. */
export const CLOSE_LIMIT_MS = 20_000

export function endAfter(close: () => Promise<void>): void {
  setTimeout(() => process.exit(1), CLOSE_LIMIT_MS).unref()
  close().then(
    () => process.exit(0),
    () => process.exit(1),
  )
}

export function closeWithProcess(close: () => Promise<void>): void {
  let closing = false
  // With `nohup` it is to outlive its terminal, whose end would else be taken for ours.
  const hasTerminal = process.platform === 'win32' || [0, 1, 2].some(isatty)
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => {
      if (signal === 'SIGHUP' && !hasTerminal) return
      // A second signal means it now, whatever still runs.
      if (closing) process.exit(1)
      closing = true
      endAfter(close)
    })
  }
  // One agent's trouble must not end the others' work.
  for (const event of ['unhandledRejection', 'uncaughtException'] as const) {
    process.on(event, (reason: unknown) => {
      log('host', `A task failed unexpectedly: ${reason instanceof Error ? reason.stack : String(reason)}`)
    })
  }
}

/** Answers how to make links that other devices can follow. */
export async function openToNetwork(host: RunningHost): Promise<() => string> {
  const pairingLink = await host.openToNetwork().catch((error: Error & { code?: string }) => {
    const remedy =
      error.code === 'port_in_use' ? ' Choose another with --port: theirs is the one after it.' : ''
    throw new StartError(`Other devices can't be let in. ${error.message}${remedy}`)
  })
  console.log(`Other devices can pair with this link: ${pairingLink()}`)
  return pairingLink
}

/** Links work once and for some minutes, so a second browser needs a new one. */
export function offerNewLinks(pairingLink: () => string): void {
  if (!process.stdin.isTTY) return
  const lines = createInterface({ input: process.stdin })
    .on('line', () => console.log(pairingLink()))
    .on('error', () => undefined)
  // The system halts whatever reads from its terminal in the background, and all agents would stand still.
  const follow = () => (isInForeground() ? lines.resume() : lines.pause())
  process.on('SIGCONT', follow)
  follow()
  console.log('Press Enter for a link that connects another browser.')
}

/** A shell puts a program behind it with `&` or `bg`. Where `ps` can't tell, it is in front. */
function isInForeground(): boolean {
  const { stdout } = spawnSync('ps', ['-o', 'stat=', '-p', String(process.pid)], { encoding: 'utf8' })
  return !stdout || stdout.includes('+')
}
