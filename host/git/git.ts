import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'
import { requireAnswer } from '../files/silentFolders.ts'
import { decodeLines } from '../files/textEncoding.ts'
import { HostError, notFound } from '../http/hostError.ts'
import { programPath } from '../programPath.ts'
import { userEnvironment } from '../terminals/userEnvironment.ts'
import { GitFailure, isLocked } from './gitFailure.ts'
import { findRepository } from './repository.ts'
import { heldPrograms, isStartedBy, refuseHeld, unlessRefused, withoutFilters } from './repositoryPrograms.ts'

type GitOptions = {
  /** Handed to git on its standard input. */
  input?: string | Buffer
  env?: Record<string, string>
  /** Ends git when nobody waits for the answer any more. Only for reading. */
  signal?: AbortSignal | undefined
  /** More of it is refused. */
  maxBytes?: number
  /** Git is ended after so long without a word. */
  maxSilenceMs?: number
  /** For copies that only this host keeps: until the user allows a repository's filters, files are taken as they are. */
  isPrivate?: boolean
  /** A shell script that gets the command as its arguments. It runs to its end even if this host doesn't. */
  script?: string
}

export type GitResult = { exitCode: number; output: Buffer; errors: string }

const MAX_OUTPUT_BYTES = 128 * 1024 * 1024
export const OUTPUT_TOO_LARGE = 'git_output_too_large'
/** A git that says nothing for so long is stuck. What may take longer tells of its progress. */
const MAX_SILENCE_MS = 15 * 60_000
const DOUBT_AFTER_MS = 20_000
/** What git starts in the background may hold its output open. */
const LAST_OUTPUT_MS = 500
const LOCK_ATTEMPTS = 15
const LOCK_PAUSE_MS = 150

/** The user's settings must not change the form of what is read here. */
const ALWAYS = [
  '-c',
  'core.quotePath=false',
  '-c',
  'color.ui=false',
  // An empty line without its blank would end the hunk for viewers.
  '-c',
  'diff.suppressBlankEmpty=false',
  // Messages and names go both ways as UTF-8, whatever the user's terminal needs.
  '-c',
  'i18n.commitEncoding=UTF-8',
  '-c',
  'i18n.logOutputEncoding=UTF-8',
] as const
/**
 * Looking at a folder must not run programs that its files name: a clone can hold a bare repository with settings
 * of its own. Filters, which tools for large files need, are asked about (`repositoryPrograms.ts`).
 */
const DISTRUST = [
  '-c',
  'core.fsmonitor=false',
  '-c',
  'safe.bareRepository=explicit',
  // Git would compare the files of submodules as their own settings say.
  '-c',
  'diff.submodule=short',
  // By a program that the settings name.
  '-c',
  'log.showSignature=false',
] as const
/** Windows fetch by themselves. */
const WITHOUT_HOOKS = ['-c', 'core.hooksPath=/dev/null'] as const

/**
 * Comes first where files are named: `app/[id]/page.tsx` would else also mean `app/i/page.tsx`. Not for commands
 * that run hooks or other commands, since those inherit it.
 */
export const LITERAL = '--literal-pathspecs'

/** Runs git in a folder and answers what it printed. No shell is involved: arguments arrive as they are. */
export async function git(folder: string, args: readonly string[], options?: GitOptions): Promise<string> {
  const result = await runGit(folder, args, options)
  if (result.exitCode !== 0) throw new GitFailure(args, result)
  return decodeLines(result.output)
}

/** For commands that answer a question by how they end. */
export async function gitSucceeds(folder: string, args: readonly string[]): Promise<boolean> {
  return (await runGit(folder, args)).exitCode === 0
}

/** Commands that leave a repository as it is. */
const READING = new RegExp(
  `^(${LITERAL} )?(-c \\S+ )?(diff|ls-files|for-each-ref|rev-parse|rev-list|show-ref|symbolic-ref|merge-base|cat-file|log|status|worktree list|config --local --null --get|config --null --get-all|config --global)( |$)`,
)

let changedAt = -Infinity
/** When the host itself last changed a repository, whichever: watches tell of it only a little later. */
export const lastOwnChange = () => changedAt

/** Answers also when git fails. */
export async function runGit(
  folder: string,
  args: readonly string[],
  options: GitOptions = {},
): Promise<GitResult> {
  await requireAnswer(folder)
  const result = await runGuarded(folder, args, options)
  // Windows fetch all day long, and git says nothing when there was nothing new.
  const isFruitless = args[0] === 'fetch' && result.errors === ''
  if (!isFruitless && !READING.test(args.slice(0, 5).join(' '))) changedAt = performance.now()
  return result
}

/**
 * Commands for which the user asks, and those that reach a remote. All others only look, and must not start what a repository
 * names for fetching.
 */
const ACTING = new Set(
  'add am apply checkout checkout-index cherry-pick clone commit fetch ls-remote merge merge-tree pull push read-tree rebase reset restore revert stash submodule switch worktree'.split(
    ' ',
  ),
)

const REACHING = new Set(['fetch', 'ls-remote', 'pull', 'push', 'submodule'])

type Environment = Record<string, string>
type SignIn = (folder: string, refusedBy: string | undefined) => Promise<Environment>
let signIn: SignIn = () => Promise.resolve({})

/** What git needs in its environment to reach the remotes of a folder, one of which may have refused the user's own sign-in. */
export function signInBy(find: SignIn): void {
  signIn = find
}

/** These touch no files. */
const BOOKKEEPING = /^(stash (list|show|store|drop)|worktree (list|prune|remove|repair|lock|unlock))\b/

/** Starts no program of the repository's own settings that nobody has allowed. */
async function runGuarded(folder: string, args: readonly string[], options: GitOptions): Promise<GitResult> {
  const at = args.findIndex((arg, index) => !arg.startsWith('-') && args[index - 1] !== '-c')
  const command = args[at] ?? ''
  if (command === 'clone') return runWhenFree(folder, args, options)
  const held = await heldPrograms(folder, readPlainly).catch(unlessRefused)
  const isActing = ACTING.has(command) && !options.isPrivate && !BOOKKEEPING.test(args.slice(at).join(' '))
  const inTheWay = held.filter((program) => isStartedBy(program, command))
  if (isActing && inTheWay.length > 0) throw refuseHeld(inTheWay)
  if (isActing) {
    const all = command === 'fetch' ? [...WITHOUT_HOOKS, ...args] : args
    return runSignedIn(folder, all, options, REACHING.has(command))
  }

  // A partial clone fetches what it lacks when somebody looks at it.
  const filters = held.length > 0 ? withoutFilters(held, { ...userEnvironment(), ...options.env }) : {}
  const guarded = { ...options, env: { ...options.env, ...filters } }
  const result = await runWhenFree(folder, args, {
    ...guarded,
    env: { ...guarded.env, GIT_NO_LAZY_FETCH: '1' },
  })
  if (result.exitCode === 0 || !result.errors.includes('lazy fetching disabled')) return result
  if (!held.some((program) => isStartedBy(program, 'fetch'))) return runWhenFree(folder, args, guarded)
  return { ...result, errors: LEFT_OUT }
}

/** By repository, as its remote was last reached: a checkout may have to fetch large files, and must not end halfway. */
const lent = new Map<string, Environment>()

const REFUSED =
  /^fatal: (?:could not read (?:Username|Password)|Authentication failed) for '?https:\/\/(?:[^\s/@']+@)?([\w.-]+)/m

async function runSignedIn(
  folder: string,
  args: readonly string[],
  options: GitOptions,
  isReaching: boolean,
): Promise<GitResult> {
  const { commonDir } = (await findRepository(folder).catch(() => undefined)) ?? {}
  const start = (env: Environment = {}) =>
    runWhenFree(folder, args, { ...options, env: { ...env, ...options.env } })
  if (commonDir === undefined) return start()
  if (!isReaching) return start(lent.get(commonDir))

  // Without it, git says itself what is missing.
  const lend = (refusedBy?: string) => signIn(folder, refusedBy).catch((): Environment => ({}))
  // Each time anew: the user may have a sign-in of their own again, and for another account.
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
  'A part of this repository is missing, and its settings name a program to fetch it. Fetch it in a terminal if you trust them.'

/** The programs that the user would have to allow first. */
export const unallowedPrograms = async (folder: string): Promise<string[]> =>
  (await heldPrograms(folder, readPlainly)).map(({ command }) => command)

const readPlainly = async (folder: string, args: readonly string[]) =>
  (await runWhenFree(folder, args, {})).output.toString('utf8')

async function runWhenFree(folder: string, args: readonly string[], options: GitOptions): Promise<GitResult> {
  for (let attempt = 1; ; attempt += 1) {
    const result = await runOnce(folder, args, options)
    // A git that finds a lock has done nothing yet. Agents and users mostly hold one for a moment only.
    if (result.exitCode === 0 || attempt === LOCK_ATTEMPTS || !isLocked(result)) return result
    await pause(LOCK_PAUSE_MS)
  }
}

function runOnce(folder: string, args: readonly string[], options: GitOptions): Promise<GitResult> {
  const { input, env, signal, maxBytes = MAX_OUTPUT_BYTES, maxSilenceMs = MAX_SILENCE_MS, script } = options
  // Git brings a shell for its aliases along, also on Windows.
  const alias = script === undefined ? [] : ['-c', `alias.quorvane=!${script}`, 'quorvane']
  if (args.some((arg) => arg.includes('\0'))) {
    return Promise.reject(new HostError(400, 'invalid_path', 'No file or branch can have this name.'))
  }
  return new Promise((resolve, reject) => {
    const child = spawn(programPath('git'), [...ALWAYS, ...DISTRUST, ...alias, ...args], {
      cwd: folder,
      env: { ...gitEnvironment(), ...env },
      // Without a terminal of its own, neither git nor ssh can stop to ask there.
      detached: process.platform !== 'win32',
      windowsHide: true,
      // Each pipe makes a start longer.
      stdio: [input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
      signal,
    })
    const output: Buffer[] = []
    const errors: Buffer[] = []
    let size = 0
    const silence = setTimeout(() => child.kill(), maxSilenceMs)
    // Its disk may go while git looks there, and whoever waits would do so for ever. Git itself goes on once the disk is back:
    // ended in the middle, it would leave half of a checkout.
    const doubt = setInterval(() => void requireAnswer(folder).catch(reject), DOUBT_AFTER_MS)
    const collect = (chunks: Buffer[]) => (chunk: Buffer) => {
      silence.refresh()
      size += chunk.length
      if (size <= maxBytes) chunks.push(chunk)
      else child.kill()
    }
    child.stdout?.on('data', collect(output))
    child.stderr?.on('data', collect(errors))
    // Git may end without reading its input; how it ended says why.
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
      // Each report of progress overwrites the one before.
      const text = Buffer.concat(errors)
        .toString('utf8')
        .replace(/^.*\r(?!\n)/gm, '')
      resolve({ exitCode: exitCode ?? -1, output: Buffer.concat(output), errors: text })
    }
    child.once('close', finish)
    child.once('exit', (exitCode) => {
      // Timers run before reads: a host that was held up meanwhile has not seen the output yet, and would answer none.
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
      ? // There a program doesn't see what was installed since it was started.
        'Git was not installed on this machine when Quorvane started. Install it, then start Quorvane again.'
      : 'Git is not installed on this machine, or not on its PATH.'
  return new HostError(501, 'git_not_installed', sentence)
}

/** Variables by which a git that started this host would lead ours to another repository. */
const FOREIGN =
  /^GIT_(DIR|WORK_TREE|INDEX_FILE|COMMON_DIR|OBJECT_DIRECTORY|ALTERNATE_OBJECT_DIRECTORIES|NAMESPACE|PREFIX|CONFIG|CONFIG_PARAMETERS)$/

function gitEnvironment(): Record<string, string> {
  const own = Object.entries(userEnvironment()).filter(([name]) => !FOREIGN.test(name))
  return {
    ...Object.fromEntries(own),
    // Nobody sits in front of this process who could answer a question or close an editor.
    GIT_TERMINAL_PROMPT: '0',
    GIT_ASKPASS: '',
    SSH_ASKPASS_REQUIRE: 'never',
    GCM_INTERACTIVE: 'never',
    GIT_EDITOR: ':',
    GIT_SEQUENCE_EDITOR: ':',
    // Reading must not get in the way of what the user or an agent does there at the same time.
    GIT_OPTIONAL_LOCKS: '0',
    // Clients know git's messages in English.
    LANGUAGE: 'en',
  }
}
