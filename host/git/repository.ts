import { isUtf8 } from 'node:buffer'
import { access, constants, readlink, realpath, stat } from 'node:fs/promises'
import { dirname, join, relative, resolve, sep } from 'node:path'
import { isUnsafeFile, readForeignFile, readForeignText } from '../files/readForeignFile.ts'
import { requireReachableFolder } from '../files/silentFolders.ts'
import { HostError } from '../http/hostError.ts'

export type Repository = {
  /** The root of the checkout that contains the folder. Either the main checkout or a worktree. */
  root: string
  /** The Git folder of this checkout, with its index. */
  gitDir: string
  /** The Git folder that all checkouts of the repository share. */
  commonDir: string
  /** The path of the folder within the checkout, with a slash at its end. Empty for the root. */
  prefix: string
  /**
   * Set if the path of `gitDir` or `commonDir` isn't valid UTF-8 or can't be read. The host would then read
   * another folder than Git.
   */
  isMisread?: true
}

type Checkout = Omit<Repository, 'prefix'>

/** Finds the repository that contains a folder. Searches the disk, which is much faster than calling Git. */
export async function findRepository(folder: string): Promise<Repository | undefined> {
  await requireReachableFolder(folder)
  const start = await realpath(folder).catch(() => undefined)
  if (start === undefined) return undefined
  for (let root = start; ; root = dirname(root)) {
    const checkout = await findCheckout(root)
    if (checkout) {
      const inside = relative(root, start).split(sep).join('/')
      return { ...checkout, prefix: inside && `${inside}/` }
    }
    if (dirname(root) === root) return undefined
  }
}

/**
 * The host doesn't read larger files from a Git folder. The largest one is usually the index, which has about
 * 100 MB in a repository with a million files.
 */
export const MAX_GIT_FILE_BYTES = 256 * 1024 * 1024

/** Returns the checkout whose root is exactly this folder. */
export async function findCheckout(root: string): Promise<Checkout | undefined> {
  const path = join(root, '.git')
  const found = await stat(path).catch(() => undefined)
  const link = found?.isFile() ? await readForeignFile(path) : Buffer.alloc(0)
  const gitDir = found?.isDirectory() ? path : readLink(path, link)
  if (gitDir === undefined) return undefined
  let isMisread = !isUtf8(link)
  const shared = await readForeignFile(join(gitDir, 'commondir')).catch((error: unknown) => {
    isMisread ||= isUnsafeFile(error)
    return Buffer.from('.')
  })
  const commonDir = resolve(gitDir, asPath(shared))
  // If a `.git` folder isn't a valid repository, Git ignores it and searches the parent folder. But if a
  // `.git` file points to an invalid repository, Git fails.
  if (gitDir === path && !(await isRepository(gitDir, commonDir))) return undefined
  isMisread ||= !isUtf8(shared)
  return { root, gitDir, commonDir, ...(isMisread && { isMisread: true as const }) }
}

/**
 * Returns the branch that is checked out, or an empty string if there is none. Returns undefined if the file
 * doesn't contain it, so that the caller has to ask Git.
 */
export async function readBranchFromFile({
  gitDir,
}: Pick<Repository, 'gitDir'>): Promise<string | undefined> {
  const head = await readForeignText(join(gitDir, 'HEAD'))
  const branch = /^ref: refs\/heads\/(.+)$/m.exec(head)?.[1] ?? ''
  // In repositories with the reftable format, the file only contains a placeholder.
  return branch === '.invalid' ? undefined : branch
}

/**
 * Returns the path of a checkout's reflog, in which Git records each commit that is checked out. Undefined if
 * the folder isn't the root of a checkout.
 */
export async function headReflogOf(root: string): Promise<string | undefined> {
  const checkout = await findCheckout(root)
  return checkout && join(checkout.gitDir, 'logs', 'HEAD')
}

export async function requireRepository(folder: string): Promise<Repository> {
  const repository = await findRepository(folder)
  if (repository?.isMisread) throw misreadPathError()
  if (repository) return repository
  throw new HostError(404, 'not_a_repository', `${folder} is not in a git repository.`)
}

/**
 * The error for settings that the host can't check, usually because their path isn't valid UTF-8. Git can
 * read them, and would use them unchecked.
 */
export const misreadPathError = () =>
  new HostError(
    422,
    'repository_misread',
    "This repository's settings can't be checked: a folder in their path has a name that is not valid UTF-8. Rename it in a terminal.",
  )

/** In worktrees and submodules, `.git` is a file that contains the path of the Git folder. */
function readLink(path: string, link: Buffer): string | undefined {
  const target = /^gitdir: ([^]+)$/.exec(asPath(link))?.[1]
  return target && resolve(dirname(path), target)
}

/**
 * Parses the path exactly like Git does. Spaces at its end must stay: they may be a part of the name, and a
 * folder without them may exist as well.
 */
const asPath = (text: Buffer) =>
  text
    .toString('utf8')
    .replace(/[\r\n]+$/, '')
    .replace(/\0[^]*$/, '')

/**
 * Whether Git accepts the folder as a repository. This must match Git's own rules: the host checks a
 * repository's settings before Git uses them (`repositoryPrograms.ts`), and would otherwise check the
 * settings of another folder.
 */
async function isRepository(gitDir: string, commonDir: string): Promise<boolean> {
  const checks = [
    hasValidHead(join(gitDir, 'HEAD')),
    ...['objects', 'refs'].map((name) =>
      access(join(commonDir, name), constants.X_OK).then(
        () => true,
        () => false,
      ),
    ),
  ]
  return (await Promise.all(checks)).every(Boolean)
}

async function hasValidHead(path: string): Promise<boolean> {
  // In old repositories, HEAD is a symbolic link to the branch's file. Read the link itself, because this
  // file is missing once Git has packed the branch.
  const link = await readlink(path).catch(() => undefined)
  if (link !== undefined) return link.startsWith('refs/')
  const start = (await readForeignFile(path).catch(() => Buffer.alloc(0))).subarray(0, MAX_HEAD)
  return /^(ref:[ \t\r\n]*refs\/|[\da-fA-F]{40})/.test(start.toString('latin1'))
}

/** Git reads only this many bytes of a HEAD file. */
const MAX_HEAD = 255
