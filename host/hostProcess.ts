import { spawnSync } from 'node:child_process'
import { createWriteStream, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { isatty } from 'node:tty'
import { openInBrowser } from './openInBrowser.ts'
import { ERROR_DETAILS_SEPARATOR } from '../renderer/contracts/wire/names.ts'
import { ownHomeFolder } from './ownHomeFolder.ts'
import { projectRoot } from './projectRoot.ts'
import { forceExit } from './forceExit.ts'
import { removeRelativeFolders } from './relativeFolders.ts'
import { systemKeyStore } from './secrets/keyStore.ts'
import { damagedAtStart, diskFullAtStart, StartError } from './startError.ts'
import { isDamage, isDiskFull } from './store/diskFailure.ts'
import { followProxy } from './proxy/followProxy.ts'
import { startHost, type HostOptions, type RunningHost } from './startHost.ts'

/* Process handling shared by all programs that run a host, with or without windows. */

const log = (area: string, message: string) =>
  console.error(`[${area}] ${message.replace(ERROR_DETAILS_SEPARATOR, '\n')}`)

/** Starts the program. If that fails, prints the reason and exits. */
export async function runProgram(start: () => Promise<void>): Promise<void> {
  removeRelativeFolders()
  // The program that reads the output may exit first, which must not end the host.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => undefined)
  forceExit()
  try {
    await start()
    neverWaitForTerminal()
  } catch (error) {
    console.error(error instanceof StartError ? error.message : describeUnforeseen(error))
    // Exit explicitly. Otherwise, the parts of the host that have already started would keep the process
    // alive and the data folder locked.
    process.exit(1)
  }
}

/**
 * Describes an unexpected error to the user, and writes the stack trace to a file that
 * can be attached to a report.
 */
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
 * Makes output to the terminal non-blocking. Node writes to terminals synchronously, so Ctrl+S or a stalled
 * SSH connection would freeze the host with all its agents. Only call this after the start: a failed start
 * exits immediately, and its message must be printed first.
 */
function neverWaitForTerminal(): void {
  // Terminals on Windows don't accept the raw bytes that the code below writes, so leave them as they are.
  if (process.platform === 'win32') return
  for (const stream of [process.stdout, process.stderr]) {
    if (!stream.isTTY) continue
    // Write through a file stream, whose worker thread can wait for the terminal. Making the terminal itself
    // non-blocking fails if it belongs to another account, as after `su`.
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

/** Starts a host that serves the built client. */
export async function launchHost(
  options: Pick<HostOptions, 'dataDir' | 'port' | 'agentPath'>,
): Promise<RunningHost> {
  const clientDir = join(projectRoot(), 'dist', 'client')
  const keyStore = systemKeyStore()
  // Earlier versions let other users read this folder.
  ownHomeFolder()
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
  // Print the link even if a browser was opened, because the browser may have failed to show the page. To
  // keep the link secret, it opens a local file that redirects to the link, and a sandboxed browser may be
  // unable to read this file.
  console.log(`Open this link to connect a browser: ${await pairingLink()}`)
}

/** Turns system errors into messages that tell the user what to do. */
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

/**
 * Ends the host even if its shutdown hangs. Agents and windows have their own time limits, but work that
 * waits for a stuck disk or program has none.
 */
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
  // A host started with `nohup` should survive the end of its terminal. None of its streams is a terminal.
  const hasTerminal = process.platform === 'win32' || [0, 1, 2].some(isatty)
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => {
      if (signal === 'SIGHUP' && !hasTerminal) return
      // A second signal exits immediately, whatever is still running.
      if (closing) process.exit(1)
      closing = true
      endAfter(close)
    })
  }
  // An unexpected error in one agent's work must not end all others.
  for (const event of ['unhandledRejection', 'uncaughtException'] as const) {
    process.on(event, (reason: unknown) => {
      log('host', `A task failed unexpectedly: ${reason instanceof Error ? reason.stack : String(reason)}`)
    })
  }
}

/** Allows other devices to connect. Returns a function that creates pairing links for them. */
export async function openToNetwork(host: RunningHost): Promise<() => string> {
  const pairingLink = await host.openToNetwork().catch((error: Error & { code?: string }) => {
    const remedy =
      error.code === 'port_in_use' ? ' Choose another with --port: theirs is the one after it.' : ''
    throw new StartError(`Other devices can't be let in. ${error.message}${remedy}`)
  })
  console.log(`Other devices can pair with this link: ${pairingLink()}`)
  return pairingLink
}

/**
 * Prints a new pairing link whenever the user presses Enter, since each works
 * only once and for a few minutes.
 */
export function offerNewLinks(pairingLink: () => string): void {
  if (!process.stdin.isTTY) return
  const lines = createInterface({ input: process.stdin })
    .on('line', () => console.log(pairingLink()))
    .on('error', () => undefined)
  // The system suspends background processes that read from their terminal, which would freeze all agents. So
  // only read while in the foreground.
  const follow = () => (isInForeground() ? lines.resume() : lines.pause())
  process.on('SIGCONT', follow)
  follow()
  console.log('Press Enter for a link that connects another browser.')
}

/**
 * Whether the process is in the terminal's foreground, unlike after `&` or `bg`.
 * Assumes so if `ps` can't tell.
 */
function isInForeground(): boolean {
  const { stdout } = spawnSync('ps', ['-o', 'stat=', '-p', String(process.pid)], { encoding: 'utf8' })
  return !stdout || stdout.includes('+')
}
