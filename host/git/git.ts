import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'
import { requireReachableFolder } from '../files/silentFolders.ts'
import { decodeLines } from '../files/textEncoding.ts'
import { HostError, notFound } from '../http/hostError.ts'
import { endWithHost } from '../processGroup.ts'
import { programPath } from '../programPath.ts'
import { userEnvironment } from '../terminals/userEnvironment.ts'
import { type Allowed, allowCommand, hasForeignSettings } from './allowCommand.ts'
import { isReading, parseCommand } from './gitCommand.ts'
import { GitFailure, isLocked } from './gitFailure.ts'
import { findRepository } from './repository.ts'
import {
  type RepositoryProgram,
  heldPrograms,
  isStartedBy,
  heldProgramsError,
  unlessRefused,
  withoutFilters,
} from './repositoryPrograms.ts'

type GitOptions = {
  /** Passed to Git on stdin. */
  input?: string | Buffer
  env?: Record<string, string>
  /** Ends Git when the result is no longer needed. Only for commands that read. */
  signal?: AbortSignal | undefined
  /** Larger output is an error. */
  maxBytes?: number
  /** Ends Git if it prints nothing for this long. */
  maxSilenceMs?: number
  /**
   * Set this for the host's own checkpoints and safety copies. If the user hasn't allowed the filters in the
   * repository's settings, Git then reads the files without them, instead of failing.
   */
  isPrivate?: boolean
  /**
   * Set this to fetch from a file of the host, or into a new repository. All other fetches need the user's
   * trust in the folder, because its settings can send their sign-in elsewhere.
   */
  isOwnSource?: boolean
  /** A shell script that receives the command as its arguments. It keeps running if the host ends. */
  script?: string
}

/** Includes what `allowCommand` has allowed. By default, that is nothing. */
type GuardedOptions = GitOptions & Partial<Allowed>

export type GitResult = { exitCode: number; output: Buffer; errors: string }

const MAX_OUTPUT_BYTES = 128 * 1024 * 1024
export const OUTPUT_TOO_LARGE = 'git_output_too_large'
/**
 * Git counts as stuck if it prints nothing for this long. Commands that may take
 * longer report their progress.
 */
const MAX_SILENCE_MS = 15 * 60_000
const DOUBT_AFTER_MS = 20_000
/**
 * How long to wait for output after Git has exited, because its background processes
 * may keep the output open.
 */
const LAST_OUTPUT_MS = 500
const LOCK_ATTEMPTS = 15
const LOCK_PAUSE_MS = 150

/** Prevents the user's settings from changing the output that the host parses. */
const ALWAYS = [
  '-c',
  'core.quotePath=false',
  '-c',
  'color.ui=false',
  // In diffs, keep the leading space of empty lines. Without it, viewers would end the hunk there.
  '-c',
  'diff.suppressBlankEmpty=false',
  // Exchange messages and names as UTF-8, whatever encoding the user's terminal needs.
  '-c',
  'i18n.commitEncoding=UTF-8',
  '-c',
  'i18n.logOutputEncoding=UTF-8',
] as const
/**
 * Reading a folder must not run programs that its files name: a clone can contain a bare repository
 * with its own settings. Filters, which tools for large files need, require the user's permission
 * (see `repositoryPrograms.ts`).
 */
const DISTRUST = [
  '-c',
  'core.fsmonitor=false',
  '-c',
  'safe.bareRepository=explicit',
  // If `diff.submodule` were `diff`, Git would compare the files of submodules, using the submodules' own
  // settings, which aren't trusted.
  '-c',
  'diff.submodule=short',
  // A repository's settings can make Git show signatures, and name the program that checks them. Git must not
  // run that program.
  '-c',
  'log.showSignature=false',
] as const
const WITHOUT_HOOKS = ['-c', 'core.hooksPath=/dev/null'] as const

/**
 * Makes Git treat paths literally: as a pattern, `app/[id]/page.tsx` would also match `app/i/page.tsx`. Has
 * to be the first argument. Don't use it for commands that run hooks or other Git commands, which inherit it.
 */
export const LITERAL = '--literal-pathspecs'

/**
 * Runs Git in a folder and returns its output. Throws if Git fails. No shell is involved,
 * so arguments need no escaping.
 */
export async function git(folder: string, args: readonly string[], options?: GitOptions): Promise<string> {
  const result = await runGit(folder, args, options)
  if (result.exitCode !== 0) throw new GitFailure(args, result)
  return decodeLines(result.output)
}

/** Whether a command succeeds, for commands that answer with their exit code. */
export async function gitSucceeds(folder: string, args: readonly string[]): Promise<boolean> {
  return (await runGit(folder, args)).exitCode === 0
}

let changedAt = -Infinity
/**
 * When the host itself last changed any repository. Cached answers from before that are outdated, although
 * file watchers report the change slightly later.
 */
export const lastOwnChange = () => changedAt

/** Runs Git and returns its result, even if the command fails. */
export async function runGit(
  folder: string,
  args: readonly string[],
  options: GitOptions = {},
): Promise<GitResult> {
  await requireReachableFolder(folder)
  const result = await runGuarded(folder, args, options)
  // Clients fetch all the time. A fetch that printed nothing found nothing new, so it doesn't count as a
  // change of the repository.
  const isFruitless = args[0] === 'fetch' && result.errors === ''
  if (!isFruitless && !isReading(args)) changedAt = performance.now()
  return result
}

type Environment = Record<string, string>
type SignIn = (folder: string, refusedBy: string | undefined) => Promise<Environment>
let signIn: SignIn = () => Promise.resolve({})

/**
 * Sets the function that returns the environment for signing in to a folder's remotes. `refusedBy` is the
 * hostname of the remote that has refused the user's own credentials, if any.
 */
export function setGitSignIn(find: SignIn): void {
  signIn = find
}

/** Runs Git without starting any of the repository's own programs that the user hasn't allowed. */
async function runGuarded(folder: string, args: readonly string[], options: GitOptions): Promise<GitResult> {
  const command = parseCommand(args, options)
  // A clone runs no hooks: the user's own settings may say that these are in the files, which the clone brings.
  if (command.name === 'clone') return runWhenFree(folder, args, { ...options, fetchesMissing: true })
  const allowed = await allowCommand(folder, command, readSafely)
  const held = await heldPrograms(folder, readSafely).catch(unlessRefused)
  if (!command.isActing) return runWithoutFilters(folder, args, { ...options, ...allowed }, held)
  const inTheWay = held.filter((program) => isStartedBy(program, command.name))
  if (inTheWay.length > 0) throw heldProgramsError(inTheWay)
  return runSignedIn(folder, args, { ...options, ...allowed }, command.isReaching)
}

/** Disables the filters that the user hasn't allowed, instead of failing because of them. */
async function runWithoutFilters(
  folder: string,
  args: readonly string[],
  options: GuardedOptions,
  held: readonly RepositoryProgram[],
): Promise<GitResult> {
  const filters = held.length > 0 ? withoutFilters(held, { ...userEnvironment(), ...options.env }) : {}
  // Also keep partial clones from fetching missing objects on demand, which could start another program that
  // isn't allowed.
  const guarded = { ...options, fetchesMissing: false, env: { ...options.env, ...filters } }
  const result = await runWhenFree(folder, args, guarded)
  if (result.exitCode === 0 || !result.errors.includes('lazy fetching disabled')) return result
  const isHeld =
    held.some((program) => isStartedBy(program, 'fetch')) || (await hasForeignSettings(folder, readSafely))
  return isHeld
    ? { ...result, errors: LEFT_OUT }
    : runWhenFree(folder, args, { ...guarded, fetchesMissing: true })
}

/**
 * Keyed by repository: the environment with the credentials that its remote last accepted. Checkouts get them
 * as well, because they may have to download large files, and must not fail halfway.
 */
const lent = new Map<string, Environment>()

const REFUSED =
  /^fatal: (?:could not read (?:Username|Password)|Authentication failed) for '?https:\/\/(?:[^\s/@']+@)?([\w.-]+)/m

async function runSignedIn(
  folder: string,
  args: readonly string[],
  options: GuardedOptions,
  isReaching: boolean,
): Promise<GitResult> {
  const { commonDir } = (await findRepository(folder).catch(() => undefined)) ?? {}
  const start = (env: Environment = {}) =>
    runWhenFree(folder, args, { ...options, env: { ...env, ...options.env } })
  if (commonDir === undefined) return start()
  if (!isReaching) return start(lent.get(commonDir))

  // Ignore errors: if there are no credentials, Git itself explains what is missing.
  const lend = (refusedBy?: string) => signIn(folder, refusedBy).catch((): Environment => ({}))
  // Get the credentials anew each time, since the user may have new ones or have chosen another account.
  const env = await lend()
  const result = await start(env)
  const refusedBy = result.exitCode === 0 ? undefined : REFUSED.exec(result.errors)?.[1]?.toLowerCase()
  const other = refusedBy === undefined ? env : await lend(refusedBy)
  const isSame = JSON.stringify(other) === JSON.stringify(env)
  const last = isSame ? result : await start(other)
  if (last.exitCode === 0) lent.set(commonDir, other)
  else if (!isSame) lent.delete(commonDir)
  return last
}

const LEFT_OUT =
  'A part of this repository is missing, and its settings say how to fetch it. If you trust them, fetch the rest in a terminal.'

/** Returns the commands from the repository's settings that the user hasn't allowed yet. */
export const unallowedPrograms = async (folder: string): Promise<string[]> =>
  (await heldPrograms(folder, readSafely)).map(({ command }) => command)

/** Reads without running any program that the repository names. Returns undefined if Git fails. */
export async function readSafely(folder: string, args: readonly string[]): Promise<string | undefined> {
  const { exitCode, output } = await runWhenFree(folder, args, {})
  return exitCode === 0 ? output.toString('utf8') : undefined
}

async function runWhenFree(
  folder: string,
  args: readonly string[],
  options: GuardedOptions,
): Promise<GitResult> {
  for (let attempt = 1; ; attempt += 1) {
    const result = await runOnce(folder, args, options)
    // If Git finds a lock, it hasn't changed anything yet. Retry, since agents and users usually
    // hold a lock only for a moment.
    if (result.exitCode === 0 || attempt === LOCK_ATTEMPTS || !isLocked(result)) return result
    await pause(LOCK_PAUSE_MS)
  }
}

function runOnce(folder: string, args: readonly string[], options: GuardedOptions): Promise<GitResult> {
  const { input, env, signal, maxBytes = MAX_OUTPUT_BYTES, maxSilenceMs = MAX_SILENCE_MS, script } = options
  // `rev-parse` runs no hooks, but has to return their real place.
  const hooks = options.runsHooks || args[0] === 'rev-parse' ? [] : WITHOUT_HOOKS
  // Run the script as an alias, because Git includes a shell for these, even on Windows.
  const alias = script === undefined ? [] : ['-c', `alias.quorvane=!${script}`, 'quorvane']
  if (args.some((arg) => arg.includes('\0'))) {
    return Promise.reject(new HostError(400, 'invalid_path', 'No file or branch can have this name.'))
  }
  return new Promise((resolve, reject) => {
    const child = spawn(programPath('git'), [...ALWAYS, ...DISTRUST, ...hooks, ...alias, ...args], {
      cwd: folder,
      env: { ...gitEnvironment(), ...(!options.fetchesMissing && { GIT_NO_LAZY_FETCH: '1' }), ...env },
      // Detach Git from the terminal, so that neither Git nor ssh can prompt for input there.
      detached: process.platform !== 'win32',
      windowsHide: true,
      // Every pipe makes Git's start slower, so open the input only if it's needed.
      stdio: [input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
      signal,
    })
    // Nobody needs the answer once the host has ended, and in some repositories, reading takes hours. Let all
    // other commands finish, because ending them could leave half a checkout.
    if (isReading(args)) endWithHost(child)
    const output: Buffer[] = []
    const errors: Buffer[] = []
    let size = 0
    const silence = setTimeout(() => child.kill(), maxSilenceMs)
    // The disk may become unreachable while Git is running. Stop waiting then, but don't end Git, which
    // continues once the disk is back. Killing it could leave half a checkout.
    const doubt = setInterval(() => void requireReachableFolder(folder).catch(reject), DOUBT_AFTER_MS)
    const collect = (chunks: Buffer[]) => (chunk: Buffer) => {
      silence.refresh()
      size += chunk.length
      if (size <= maxBytes) chunks.push(chunk)
      else child.kill()
    }
    child.stdout?.on('data', collect(output))
    child.stderr?.on('data', collect(errors))
    // Git may exit without reading its input. Its exit code then explains why.
    child.stdin?.on('error', () => undefined).end(input)

    let leftOpen: NodeJS.Timeout | undefined
    const finish = (exitCode: number | null) => {
      clearTimeout(leftOpen)
      clearTimeout(silence)
      clearInterval(doubt)
      if (size > maxBytes) {
        reject(new HostError(413, OUTPUT_TOO_LARGE, 'Git printed more than can be shown.'))
        return
      }
      // Progress reports overwrite each other, so keep only the last one.
      const text = Buffer.concat(errors)
        .toString('utf8')
        .replace(/^.*\r(?!\n)/gm, '')
      resolve({ exitCode: exitCode ?? -1, output: Buffer.concat(output), errors: text })
    }
    child.once('close', finish)
    child.once('exit', (exitCode) => {
      // Node runs timers before reading, so after a delay of the host, the output may still be unread.
      // `setImmediate` lets it arrive first.
      leftOpen = setTimeout(() => setImmediate(finish, exitCode), LAST_OUTPUT_MS)
    })
    child.once('error', (error: NodeJS.ErrnoException) => {
      clearTimeout(silence)
      clearInterval(doubt)
      reject(explainStart(error, folder))
    })
  })
}

function explainStart(error: NodeJS.ErrnoException, folder: string): Error {
  if (error.name === 'AbortError') return new HostError(499, 'cancelled', 'The request was cancelled.')
  if (error.code !== 'ENOENT') return error
  if (!existsSync(folder)) return notFound(`The folder ${folder} doesn't exist.`)
  const sentence =
    process.platform === 'win32'
      ? // On Windows, a running program doesn't notice newly installed ones.
        'Git was not installed on this machine when Quorvane started. Install it, then start Quorvane again.'
      : 'Git is not installed on this machine, or not on its PATH.'
  return new HostError(501, 'git_not_installed', sentence)
}

/** Variables that would point Git to another repository, set if Git itself has started the host. */
const FOREIGN =
  /^GIT_(DIR|WORK_TREE|INDEX_FILE|COMMON_DIR|OBJECT_DIRECTORY|ALTERNATE_OBJECT_DIRECTORIES|NAMESPACE|PREFIX|CONFIG|CONFIG_PARAMETERS)$/

function gitEnvironment(): Record<string, string> {
  const own = Object.entries(userEnvironment()).filter(([name]) => !FOREIGN.test(name))
  return {
    ...Object.fromEntries(own),
    // No user is there to answer a prompt or close an editor.
    GIT_TERMINAL_PROMPT: '0',
    GIT_ASKPASS: '',
    SSH_ASKPASS_REQUIRE: 'never',
    GCM_INTERACTIVE: 'never',
    GIT_EDITOR: ':',
    GIT_SEQUENCE_EDITOR: ':',
    // Reading must not block what the user or an agent does in the repository at the same time.
    GIT_OPTIONAL_LOCKS: '0',
    // Clients recognise Git's messages in English.
    LANGUAGE: 'en',
  }
}
