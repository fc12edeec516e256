import { execFile, type ExecFileException } from 'node:child_process'
import { homedir } from 'node:os'
import type { ForgeAccount } from '../../renderer/contracts/records/projects/project.ts'
import { findExecutable } from '../agents/findExecutable.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { userEnvironment } from '../terminals/userEnvironment.ts'

const MAX_RUN_MS = 60_000
const MAX_OUTPUT_BYTES = 32 * 1024 * 1024
/**
 * How many `gh` processes may run at once. The list of pull requests would otherwise start one for every
 * project.
 */
const MAX_RUNNING = 4
/**
 * How many `gh` processes may run for background requests. The last place is reserved for requests that the
 * user is waiting for.
 */
const MAX_BACKGROUND = MAX_RUNNING - 1

type Environment = Record<string, string>
export type GhResult = { succeeded: boolean; exitCode: number; output: string; errors: string }

/** Returns the path of the user's `gh`, whose signed-in accounts the host uses. */
export function findGh({ agentPath }: Pick<HostContext, 'agentPath'>): string | undefined {
  return findExecutable('gh', agentPath)
}

type Waiting = { isBackground: boolean; start: () => void }
const waiting: Waiting[] = []
const running = { all: 0, background: 0 }

function startNext(): void {
  const next =
    waiting.find(({ isBackground }) => !isBackground) ??
    (running.background < MAX_BACKGROUND ? waiting[0] : undefined)
  if (!next || running.all >= MAX_RUNNING) return
  waiting.splice(waiting.indexOf(next), 1)
  running.all += 1
  if (next.isBackground) running.background += 1
  next.start()
}

export type GhOptions = {
  /** Passed on stdin, because arguments are limited in length and visible to other programs. */
  input?: string | undefined
  /** For background polling. Lets requests that the user is waiting for go first. */
  isBackground?: boolean | undefined
}

/** Runs `gh`. Also resolves if the command fails. */
export async function runGh(
  program: string,
  args: readonly string[],
  env: Environment = {},
  { input = '', isBackground = false }: GhOptions = {},
): Promise<GhResult> {
  await new Promise<void>((start) => {
    waiting.push({ isBackground, start })
    startNext()
  })
  try {
    return await runOnce(program, args, env, input)
  } finally {
    running.all -= 1
    if (isBackground) running.background -= 1
    startNext()
  }
}

function runOnce(
  program: string,
  args: readonly string[],
  env: Environment,
  input: string,
): Promise<GhResult> {
  const options = {
    cwd: homedir(),
    env: { ...userEnvironment(), GH_PROMPT_DISABLED: '1', GH_NO_UPDATE_NOTIFIER: '1', NO_COLOR: '1', ...env },
    timeout: MAX_RUN_MS,
    maxBuffer: MAX_OUTPUT_BYTES,
    windowsHide: true,
  }
  return new Promise((resolve, reject) => {
    const child = execFile(program, args, options, (error: ExecFileException | null, output, errors) => {
      if (error?.killed)
        reject(new HostError(504, 'forge_timeout', 'GitHub took too long to answer. Try again.'))
      else resolve({ succeeded: !error, exitCode: error ? Number(error.code) : 0, output, errors })
    })
    // Ignore write errors: `gh` may exit without reading its input, and its exit code explains why.
    child.stdin?.on('error', () => undefined).end(input)
  })
}

export type SignedInAccount = ForgeAccount & { active: boolean }

const LOGIN_KEPT_MS = 60_000
const keptLogins = new Map<string, { readAt: number; login: Promise<string | undefined> }>()

/**
 * Returns the account that `gh` uses for a forge by default. Reads it from `gh`'s settings if possible: `gh
 * auth status` contacts the forge for every account, and lists none while it is unreachable.
 */
export function activeLogin(program: string, host: string): Promise<string | undefined> {
  const key = JSON.stringify([program, host])
  const kept = keptLogins.get(key)
  if (kept && Date.now() - kept.readAt < LOGIN_KEPT_MS) return kept.login
  const login = readActiveLogin(program, host)
  keptLogins.set(key, { readAt: Date.now(), login })
  // Don't cache a missing account, so that a new sign-in takes effect immediately.
  login.then(
    (found) => found ?? keptLogins.delete(key),
    () => keptLogins.delete(key),
  )
  return login
}

export const forgetLogins = (): void => keptLogins.clear()

const TOKEN_VARIABLES = ['GH_TOKEN', 'GITHUB_TOKEN', 'GH_ENTERPRISE_TOKEN', 'GITHUB_ENTERPRISE_TOKEN']

async function readActiveLogin(program: string, host: string): Promise<string | undefined> {
  // If the environment contains a token, don't read the account from `gh`'s settings: `gh` then acts as the
  // token's account, whatever its settings say.
  const environment = userEnvironment()
  if (!TOKEN_VARIABLES.some((name) => environment[name])) {
    const { succeeded, output } = await runGh(program, ['config', 'get', '--host', host, 'user'])
    if (succeeded && output.trim()) return output.trim()
  }
  return (await listAccounts(program)).find((account) => account.host === host && account.active)?.login
}

export async function listAccounts(program: string): Promise<SignedInAccount[]> {
  // `gh auth status` fails if any account has expired, and older versions print to stderr, so read both
  // outputs in any case.
  const { output, errors } = await runGh(program, ['auth', 'status'])
  const reports = `${output}\n${errors}`.split(/^(?=.*(?:Logged in|Failed to log in) to )/m)
  return reports.flatMap((report) => {
    const [, host, login] = /Logged in to (\S+) (?:account|as) (\S+)/.exec(report) ?? []
    return host && login ? { host, login, active: !report.includes('Active account: false') } : []
  })
}

/**
 * Returns the account to store with a project as the user's choice. Returns undefined if `gh` has only one
 * account: the user had no choice then, and may later sign in with another account.
 */
export async function chosenAccount(
  program: string,
  account: ForgeAccount,
): Promise<ForgeAccount | undefined> {
  const known = (await listAccounts(program)).filter(({ host }) => host === account.host)
  return new Set(known.map(({ login }) => login)).size > 1 ? account : undefined
}

/**
 * Returns the environment in which `gh` acts as this account, without switching the
 * account in the user's terminal.
 */
export async function accountEnvironment(
  program: string,
  { host, login }: ForgeAccount,
): Promise<Environment> {
  // Tokens may go only to hosts that the user has signed in to.
  const accounts = await listAccounts(program)
  const account = accounts.find((known) => known.host === host && known.login === login)
  const signedOut = new HostError(
    422,
    'forge_account_unknown',
    `${login} is not signed in to ${host}. Run gh auth login.`,
  )
  // `gh` lists no accounts at all if there is no connection. The user isn't signed out then, so let the
  // request itself fail.
  if (!account && accounts.length > 0) throw signedOut
  if (account?.active) return { GH_HOST: host }
  const { succeeded, output } = await runGh(program, ['auth', 'token', '--hostname', host, '--user', login])
  if (!succeeded) throw signedOut
  return { GH_HOST: host, GH_TOKEN: output.trim(), GH_ENTERPRISE_TOKEN: output.trim() }
}

/** Returns the environment in which Git signs in as this account. Nothing is stored in the repository. */
export async function gitCredentialEnvironment(program: string, account: ForgeAccount): Promise<Environment> {
  return {
    ...(await accountEnvironment(program, account)),
    ...onlyHelper(program, account.host, '!"$QUORVANE_GH" auth git-credential'),
  }
}

/** Makes Git use only this credential helper for the host. */
export function onlyHelper(program: string, hostname: string, command: string): Environment {
  const start = Number(userEnvironment().GIT_CONFIG_COUNT) || 0
  const helper = `credential.https://${hostname}.helper`
  return {
    QUORVANE_GH: program,
    GIT_CONFIG_COUNT: String(start + 2),
    // The empty entry disables the user's own credential helpers, which could answer with another account or
    // store this one's token.
    [`GIT_CONFIG_KEY_${start}`]: helper,
    [`GIT_CONFIG_VALUE_${start}`]: '',
    [`GIT_CONFIG_KEY_${start + 1}`]: helper,
    [`GIT_CONFIG_VALUE_${start + 1}`]: command,
  }
}

export function requireGh(host: Pick<HostContext, 'agentPath'>): string {
  const program = findGh(host)
  if (program) return program
  throw new HostError(
    422,
    'gh_missing',
    'The GitHub command line (gh) is not installed on this machine. Install it from cli.github.com, then run: gh auth login',
  )
}
