import { isUtf8 } from 'node:buffer'
import { realpath, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { isUnsafeFile, readForeignFile, readForeignText } from '../files/readForeignFile.ts'
import { HostError } from '../http/hostError.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import type { Store } from '../store/openStore.ts'
import { withDetails } from './gitFailure.ts'
import { MAX_GIT_FILE_BYTES, findCheckout, findRepository, misread, type Repository } from './repository.ts'

/*
 * A clone brings no settings, but a repository that was unpacked or copied does, and they can name programs that git
 * starts. These wait until the user has seen and allowed them.
 */

export type RepositoryProgram = {
  command: string
  /** For filters: the setting that names it. */
  filter?: string
  /** For all others: the commands of git that start it. */
  startedBy?: ReadonlySet<string>
}

const words = (text: string) => new Set(text.split(' '))
const REACHING = words('fetch ls-remote pull push submodule')
const MERGING = words('am apply cherry-pick merge merge-tree pull rebase revert stash submodule')
const SIGNING = words('am cherry-pick commit merge pull push rebase revert')
/** Git tidies up after these. */
const ADDING = words('am cherry-pick commit fetch merge pull rebase revert submodule')
/** All others may start filters. */
const TOUCHING_NO_FILES = words('fetch ls-remote push')

export const isStartedBy = ({ startedBy }: RepositoryProgram, command: string) =>
  startedBy ? startedBy.has(command) : !TOUCHING_NO_FILES.has(command)

type RunGit = (folder: string, args: readonly string[]) => Promise<string>

const ALLOWED = 'allowedRepositoryPrograms'
export const PROGRAMS_HELD = 'repository_programs_held'

/** The commands that the user has allowed, by repository. */
const allowed = new Map<string, ReadonlySet<string>>()

export function loadAllowedPrograms(store: Store): void {
  const saved = readHostValue<Record<string, string[]>>(store, ALLOWED) ?? {}
  for (const [repository, commands] of Object.entries(saved)) allowed.set(repository, new Set(commands))
}

/** Only what the user was shown: the settings may name more by now. */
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

/** For programs that come with a folder and that others than git would start. */
export const isProgramAllowed = async (folder: string, command: string): Promise<boolean> =>
  allowed.get(await keyOf(folder))?.has(command) === true

/** All worktrees of a repository share its programs. */
const keyOf = async (folder: string) => (await findRepository(folder))?.commonDir ?? folder

/** The programs that nobody has allowed yet. */
export async function heldPrograms(folder: string, run: RunGit): Promise<RepositoryProgram[]> {
  const place = await realPath(folder)
  const repository = place === undefined ? undefined : await findRepository(place)
  if (!repository) return []
  const known = allowed.get(repository.commonDir)
  return (await namedPrograms(repository, run)).filter(({ command }) => !known?.has(command))
}

export const refuseHeld = (held: readonly RepositoryProgram[]) =>
  new HostError(
    409,
    PROGRAMS_HELD,
    withDetails(
      "This repository's own settings start programs, which nobody has allowed yet. Review them in the Git panel.",
      `\n${held.map(({ command }) => command).join('\n')}`,
    ),
  )

/** Variables that switch filters off. Names may hold anything, so they can't be arguments. */
export function withoutFilters(
  held: readonly RepositoryProgram[],
  env: Record<string, string | undefined>,
): Record<string, string> {
  const settings = held.flatMap(({ filter }): [string, string][] =>
    filter === undefined
      ? []
      : [
          [filter, ''],
          [filter.replace(/\.[^.]*$/, '.required'), 'false'],
        ],
  )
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
/** Where an index has submodules. Which of them are there is another matter: they come without a change to it. */
const submodules = new Map<string, { stamp: string; paths: Promise<string[]> }>()

type Checkout = Omit<Repository, 'prefix'>

/** Git looks into submodules too, as their own settings say. */
async function namedPrograms(repository: Checkout, run: RunGit): Promise<RepositoryProgram[]> {
  const all = await withSubmodules(repository, run, new Set())
  return (await Promise.all(all.map((one) => readPrograms(one, run)))).flat()
}

async function withSubmodules(checkout: Checkout, run: RunGit, seen: Set<string>): Promise<Checkout[]> {
  if (checkout.isMisread) throw misread()
  // Links may lead in a circle.
  if (seen.has(checkout.root)) return []
  seen.add(checkout.root)
  const inner = await Promise.all(
    (await submodulePaths(checkout, run)).map(async (path) => {
      const root = await realPath(join(checkout.root, path))
      // One that isn't checked out is an empty folder.
      const found = root === undefined ? undefined : await findCheckout(root)
      return found ? withSubmodules(found, run, seen) : []
    }),
  )
  return [checkout, ...inner.flat()]
}

async function realPath(path: string): Promise<string | undefined> {
  const found = await realpath(path, 'buffer').catch(() => undefined)
  if (found && !isUtf8(found)) throw misread()
  return found?.toString('utf8')
}

/** The mode of a submodule in an index; and the mark of one that leaves a part of its list to another file. */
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
  // Asking git takes much longer, and most repositories have none.
  const index = await readForeignFile(indexFile, MAX_GIT_FILE_BYTES).catch(() => undefined)
  if (index && !MAY_LIST_SUBMODULES.some((sign) => index.includes(sign))) return []
  const listed = await run(root, ['ls-files', '--stage', '-z'])
  const paths = Array.from(listed.matchAll(/(?:^|\0)160000 [^\t]*\t([^\0]+)/g), ([, path = '']) => path)
  if (paths.some((path) => path.includes('\uFFFD'))) throw misread()
  return paths
}

/** Whatever else goes wrong does so for git, too. */
export function unlessRefused(error: unknown): [] {
  if (error instanceof HostError) throw error
  return []
}

/** Git would do what such settings say, and nobody could see it first. */
function unlessUnsafe(error: unknown): string {
  if (isUnsafeFile(error)) throw misread()
  return ''
}

const stampOf = (file: string) =>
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
  // Asking git takes much longer, and hardly any repository has these.
  const programs = MAY_NAME_PROGRAMS.test(text)
    ? listPrograms(await run(root, ['config', '--show-scope', '--includes', '--null', '--list']))
    : []
  // The files that they include change too, as with a pull.
  if (!/\[\s*include/i.test(text)) readSettings.set(gitDir, { stamp, programs })
  return programs
}

const MAY_NAME_PROGRAMS =
  /\[\s*(filter|include|credential|alias|gpg|url)|uploadpack|receivepack|vcs|sshcommand|gitproxy|alternaterefscommand|protocol|driver|recentobjectshook|ext::|!/i

/** `scope NUL key LINE value NUL`, and so on. */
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
  if (/^filter\..*\.(clean|smudge|process)$/s.test(key)) return { command: value, filter: key }
  if (/^merge\..*\.driver$/s.test(key)) return USUAL.test(value) ? undefined : start(value, MERGING)
  if (/^gpg\.(.*\.)?(program|defaultkeycommand)$/s.test(key))
    return USUAL.test(value) ? undefined : start(value, SIGNING)
  if (key === 'gc.recentobjectshook') return start(value, ADDING)
  const command = reachingCommand(key, value)
  return command === undefined ? undefined : start(command, REACHING)
}

const start = (command: string, startedBy: ReadonlySet<string>): RepositoryProgram => ({ command, startedBy })

function reachingCommand(key: string, value: string): string | undefined {
  if (
    /^(core\.(sshcommand|gitproxy|alternaterefscommand)|remote\..*\.(uploadpack|receivepack|vcs))$/s.test(key)
  )
    return value
  // By a plain name, it is one of git's own or the user's.
  if (/^credential\.(.*\.)?helper$/s.test(key)) return PLAIN_HELPER.test(value) ? undefined : value
  // Unless the settings say what that name means: git looks for these as for any command.
  if (/^alias\.(credential|remote)-/.test(key)) return value.replace(/^!/, '')
  // An address can then be a command, and other settings can hide that it is one.
  if (/^protocol\.(.*\.)?allow$/s.test(key))
    return /^never$/i.test(value) || PLAIN_PROTOCOL.test(key) ? undefined : `${key}=${value}`
  if (/^submodule\..*\.update$/s.test(key) && value.startsWith('!')) return value.slice(1)
  if (
    /^(remote\..*\.(push)?url|branch\..*\.(push)?remote|remote\.pushdefault)$/s.test(key) &&
    value.startsWith('ext::')
  )
    return value.slice(5)
  // The rest may stand in the address itself, where the user allows such addresses everywhere.
  const base = /^url\.(.*)\.(push)?insteadof$/s.exec(key)?.[1]
  if (base?.startsWith('ext::')) return base.slice(5)
  if (base !== undefined && 'ext::'.startsWith(base)) return `${key}=${value}`
  return undefined
}

const PLAIN_HELPER = /^[\w-]+( [\w=./~:-]+)*$/
const PLAIN_PROTOCOL = /^protocol\.(file|git|ssh|https?)\./
/** What many repositories name: to keep one side of a merge, and to sign. */
const USUAL = /^(true|gpg2?|gpgsm|ssh-keygen)$/
