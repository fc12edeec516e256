import { isUtf8 } from 'node:buffer'
import { realpath, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { isUnsafeFile, readForeignFile, readForeignText } from '../files/readForeignFile.ts'
import { HostError } from '../http/hostError.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import type { Store } from '../store/openStore.ts'
import { withDetails } from './gitFailure.ts'
import {
  MAX_GIT_FILE_BYTES,
  findCheckout,
  findRepository,
  misreadPathError,
  type Repository,
} from './repository.ts'

/*
 * Finds the programs that Git would start because of a repository's own settings. Clones don't bring
 * settings, but repositories that were unpacked or copied do. These programs don't run until the user
 * has reviewed and allowed them.
 */

export type RepositoryProgram = {
  command: string
  /** The settings that name filters, if one of these is the program or starts it. */
  filters?: readonly string[]
  /** The section of the settings that names the program, if it is a hook. Any command may start it. */
  hook?: string
  /** The Git commands that start the program. Missing for filters, which most commands may start. */
  startedBy?: ReadonlySet<string>
}

const words = (text: string) => new Set(text.split(' '))
const REACHING = words('fetch ls-remote pull push submodule')
const MERGING = words('am apply cherry-pick merge merge-tree pull rebase revert stash submodule')
const SIGNING = words('am cherry-pick commit merge pull push rebase revert')
/**
 * Git may clean up the repository after these commands, and then runs the program from
 * `gc.recentObjectsHook`.
 */
const ADDING = words('am cherry-pick commit fetch merge pull rebase revert submodule')
/** Git commands that handle no file contents, and so never start filter programs. All others may do so. */
const TOUCHING_NO_FILES = words('fetch ls-remote push')

export const isStartedBy = ({ startedBy, hook }: RepositoryProgram, command: string) =>
  hook !== undefined || (startedBy ? startedBy.has(command) : !TOUCHING_NO_FILES.has(command))

/** Returns undefined if Git fails. */
type RunGit = (folder: string, args: readonly string[]) => Promise<string | undefined>

const ALLOWED = 'allowedRepositoryPrograms'
export const PROGRAMS_HELD = 'repository_programs_held'

/** Keyed by repository: the commands that the user has allowed. */
const allowed = new Map<string, ReadonlySet<string>>()

export function loadAllowedPrograms(store: Store): void {
  const saved = readHostValue<Record<string, string[]>>(store, ALLOWED) ?? {}
  for (const [repository, commands] of Object.entries(saved)) allowed.set(repository, new Set(commands))
}

/**
 * Allows the given commands, which the user has seen. Doesn't read them from the repository's settings,
 * because somebody may have added others since.
 */
export async function allowPrograms(
  store: Store,
  folder: string,
  commands: readonly string[],
): Promise<void> {
  const key = await keyOf(folder)
  allowed.set(key, new Set([...(allowed.get(key) ?? []), ...commands]))
  const saved = readHostValue<Record<string, string[]>>(store, ALLOWED) ?? {}
  writeHostValue(store, ALLOWED, { ...saved, [key]: [...allowed.get(key)!] })
}

/** The user's permission for a program applies to all worktrees of the repository. */
const keyOf = async (folder: string) => (await findRepository(folder))?.commonDir ?? folder

/** Returns the programs from the repository's own settings that the user hasn't allowed yet. */
export async function heldPrograms(folder: string, run: RunGit): Promise<RepositoryProgram[]> {
  const place = await realPath(folder)
  const repository = place === undefined ? undefined : await findRepository(place)
  if (!repository) return []
  const known = allowed.get(repository.commonDir)
  return (await namedPrograms(repository, run)).filter(({ command }) => !known?.has(command))
}

export const heldProgramsError = (held: readonly RepositoryProgram[]) =>
  new HostError(
    409,
    PROGRAMS_HELD,
    withDetails(
      "This repository's own settings start programs that you haven't allowed yet. Review them in the Git panel.",
      `\n${held.map(({ command }) => command).join('\n')}`,
    ),
  )

/**
 * Returns environment variables that disable filters and hooks. Their names may contain any characters, so they
 * can't be passed as arguments.
 */
export function withoutFilters(
  held: readonly RepositoryProgram[],
  env: Record<string, string | undefined>,
): Record<string, string> {
  const settings = held.flatMap(({ filters = [], hook }): [string, string][] => [
    ...filters.flatMap((filter): [string, string][] => [
      [filter, ''],
      [filter.replace(/\.[^.]*$/, '.required'), 'false'],
    ]),
    ...(hook === undefined ? [] : ([[`${hook}.enabled`, 'false']] as [string, string][])),
  ])
  if (settings.length === 0) return {}
  const start = Number(env.GIT_CONFIG_COUNT) || 0
  return Object.fromEntries([
    ['GIT_CONFIG_COUNT', String(start + settings.length)],
    ...settings.flatMap(([key, value], index) => [
      [`GIT_CONFIG_KEY_${start + index}`, key],
      [`GIT_CONFIG_VALUE_${start + index}`, value],
    ]),
  ])
}

type Settings = { stamp: string; programs: RepositoryProgram[] }

const readSettings = new Map<string, Settings>()
/**
 * The paths of submodules, cached until the index changes. Whether a submodule is checked out isn't cached,
 * because that doesn't change the index.
 */
const submodules = new Map<string, { stamp: string; paths: Promise<string[]> }>()

type Checkout = Omit<Repository, 'prefix'>

/**
 * Returns the programs that are named in the settings of a repository and of its submodules, because Git also
 * uses the settings of submodules.
 */
async function namedPrograms(repository: Checkout, run: RunGit): Promise<RepositoryProgram[]> {
  const all = await withSubmodules(repository, run, new Set())
  return (await Promise.all(all.map((one) => readPrograms(one, run)))).flat()
}

async function withSubmodules(checkout: Checkout, run: RunGit, seen: Set<string>): Promise<Checkout[]> {
  if (checkout.isMisread) throw misreadPathError()
  // A submodule may be a symbolic link that leads back to a repository around it.
  if (seen.has(checkout.root)) return []
  seen.add(checkout.root)
  const inner = await Promise.all(
    (await submodulePaths(checkout, run)).map(async (path) => {
      const root = await realPath(join(checkout.root, path))
      // Finds nothing if the submodule isn't checked out, because its folder is then empty.
      const found = root === undefined ? undefined : await findCheckout(root)
      return found ? withSubmodules(found, run, seen) : []
    }),
  )
  return [checkout, ...inner.flat()]
}

async function realPath(path: string): Promise<string | undefined> {
  const found = await realpath(path, 'buffer').catch(() => undefined)
  if (found && !isUtf8(found)) throw misreadPathError()
  return found?.toString('utf8')
}

/**
 * Bytes in an index file: the mode of a submodule, and the mark of an index that continues in another file.
 * An index without either has no submodules.
 */
const MAY_LIST_SUBMODULES = [Buffer.from([0, 0, 0xe0, 0]), Buffer.from('link')]

async function submodulePaths({ root, gitDir }: Checkout, run: RunGit): Promise<readonly string[]> {
  const file = join(gitDir, 'index')
  const stamp = await stampOf(file)
  const known = submodules.get(gitDir)
  if (known?.stamp === stamp) return known.paths
  const paths = listSubmodules(root, file, run).catch(unlessRefused)
  submodules.set(gitDir, { stamp, paths })
  return paths
}

async function listSubmodules(root: string, indexFile: string, run: RunGit): Promise<string[]> {
  // Most repositories have no submodules, and searching the index file for them is much faster than calling
  // Git.
  const index = await readForeignFile(indexFile, MAX_GIT_FILE_BYTES).catch(() => undefined)
  if (index && !MAY_LIST_SUBMODULES.some((sign) => index.includes(sign))) return []
  // `--sparse` keeps a partial clone from fetching folders to list their files. Old versions of Git lack it.
  const list = ['ls-files', '--stage', '-z']
  const listed = (await run(root, [...list, '--sparse'])) ?? (await run(root, list)) ?? ''
  const paths = Array.from(listed.matchAll(/(?:^|\0)160000 [^\t]*\t([^\0]+)/g), ([, path = '']) => path)
  if (paths.some((path) => path.includes('\uFFFD'))) throw misreadPathError()
  return paths
}

/**
 * Call with an error from reading a repository's settings. Throws it again if the host itself has refused to
 * read them. Ignores all other errors, because Git will fail for the same reason.
 */
export function unlessRefused(error: unknown): [] {
  if (error instanceof HostError) throw error
  return []
}

/**
 * Throws if a settings file exists, but the host can't read it safely. Git would use these settings without
 * any check.
 */
function unlessUnsafe(error: unknown): string {
  if (isUnsafeFile(error)) throw misreadPathError()
  return ''
}

/** Returns a value that changes with the file. Empty if the file doesn't exist. */
export const stampOf = (file: string): Promise<string> =>
  stat(file).then(
    ({ mtimeMs, size, ino }) => `${mtimeMs}:${size}:${ino}`,
    () => '',
  )

async function readPrograms(
  { root, commonDir, gitDir }: Checkout,
  run: RunGit,
): Promise<RepositoryProgram[]> {
  const files = [join(commonDir, 'config'), join(gitDir, 'config.worktree')]
  const stamp = (await Promise.all(files.map(stampOf))).join()
  const known = readSettings.get(gitDir)
  if (known?.stamp === stamp) return known.programs
  const texts = await Promise.all(files.map((file) => readForeignText(file).catch(unlessUnsafe)))
  const text = texts.join('\n')
  // Hardly any repository's settings name programs, and starting Git takes much longer than searching the
  // text. So let Git list them only if the text may name some.
  const programs = MAY_NAME_PROGRAMS.test(text)
    ? listPrograms((await run(root, ['config', '--show-scope', '--includes', '--null', '--list'])) ?? '')
    : []
  // Don't cache settings that include other files, which may change as well, for example by a pull.
  if (!/\[\s*include/i.test(text)) readSettings.set(gitDir, { stamp, programs })
  return programs
}

const MAY_NAME_PROGRAMS =
  /\[\s*(filter|hook|include|credential|alias|gpg|url|lfs)|uploadpack|receivepack|vcs|sshcommand|gitproxy|alternaterefscommand|protocol|driver|recentobjectshook|ext::|!/i

/** Parses Git's list of settings: scope, NUL, key, line break, value, NUL, and so on. */
export function listPrograms(printed: string): RepositoryProgram[] {
  const fields = printed.split('\0')
  const programs = new Map<string, RepositoryProgram>()
  for (let at = 0; at + 1 < fields.length; at += 2) {
    if (!/^(local|worktree)$/.test(fields[at]!)) continue
    const [, key = '', value = ''] = /^([^\n]*)\n?([^]*)$/.exec(fields[at + 1]!) ?? []
    const command = commandOf(key, value)
    if (command) programs.set(`${key}\n${value}`, command)
  }
  return [...programs.values()]
}

function commandOf(key: string, value: string): RepositoryProgram | undefined {
  if (value === '') return undefined
  if (/^filter\..*\.(clean|smudge|process)$/s.test(key)) return { command: value, filters: [key] }
  if (LFS_PROGRAM.test(key)) return { command: value, filters: LFS_FILTERS }
  if (/^hook\..*\.command$/s.test(key)) return { command: value, hook: key.replace(/\.command$/, '') }
  if (/^merge\..*\.driver$/s.test(key)) return USUAL.test(value) ? undefined : start(value, MERGING)
  if (/^gpg\.(.*\.)?(program|defaultkeycommand)$/s.test(key))
    return USUAL.test(value) ? undefined : start(value, SIGNING)
  if (key === 'gc.recentobjectshook') return start(value, ADDING)
  const command = reachingCommand(key, value)
  return command === undefined ? undefined : start(command, REACHING)
}

/** Programs that Git LFS starts. Its own filters are in the settings of most of its users. */
const LFS_PROGRAM = /^lfs\.(extension\..*\.(clean|smudge)|customtransfer\..*\.path)$/s
const LFS_FILTERS = ['filter.lfs.clean', 'filter.lfs.smudge', 'filter.lfs.process']

const start = (command: string, startedBy: ReadonlySet<string>): RepositoryProgram => ({ command, startedBy })

function reachingCommand(key: string, value: string): string | undefined {
  if (
    /^(core\.(sshcommand|gitproxy|alternaterefscommand)|remote\..*\.(uploadpack|receivepack|vcs))$/s.test(key)
  )
    return value
  // A plain name refers to a credential helper that Git or the user has installed, so it's harmless.
  if (/^credential\.(.*\.)?helper$/s.test(key)) return PLAIN_HELPER.test(value) ? undefined : value
  // When Git needs a credential or remote helper, it also accepts an alias with the helper's name. So the
  // command of such an alias needs the user's permission, too.
  if (/^alias\.(credential|remote)-/.test(key)) return value.replace(/^!/, '')
  // These settings allow URLs that run commands. They need the user's permission even if the host finds no
  // such URL, because other settings can hide it.
  if (/^protocol\.(.*\.)?allow$/s.test(key))
    return /^never$/i.test(value) || PLAIN_PROTOCOL.test(key) ? undefined : `${key}=${value}`
  if (/^submodule\..*\.update$/s.test(key) && value.startsWith('!')) return value.slice(1)
  if (
    /^(remote\..*\.(push)?url|branch\..*\.(push)?remote|remote\.pushdefault)$/s.test(key) &&
    value.startsWith('ext::')
  )
    return value.slice(5)
  // With the setting `url.<base>.insteadOf`, Git replaces the start of URLs with `<base>`. URLs that start
  // with `ext::` can run a command, so the user must allow the setting if `<base>` starts with `ext::`. The
  // same applies if `<base>` is only the beginning, such as `ex`: the rest of the URL can complete it.
  const base = /^url\.(.*)\.(push)?insteadof$/s.exec(key)?.[1]
  if (base?.startsWith('ext::')) return base.slice(5)
  if (base !== undefined && 'ext::'.startsWith(base)) return `${key}=${value}`
  return undefined
}

const PLAIN_HELPER = /^[\w-]+( [\w=./~:-]+)*$/
const PLAIN_PROTOCOL = /^protocol\.(file|git|ssh|https?)\./
/**
 * Programs that many repositories use, and that are harmless: `true` to keep one side of a merge, and the
 * others to sign commits.
 */
const USUAL = /^(true|gpg2?|gpgsm|ssh-keygen)$/
