import { isUtf8 } from 'node:buffer'
import { access, constants, readlink, realpath, stat } from 'node:fs/promises'
import { dirname, join, relative, resolve, sep } from 'node:path'
import { isUnsafeFile, readForeignFile } from '../files/readForeignFile.ts'
import { requireAnswer } from '../files/silentFolders.ts'
import { HostError } from '../http/hostError.ts'

export type Repository = {
  /** The checkout that the folder belongs to: the main one or a worktree. */
  root: string
  /** What belongs to this checkout alone, such as its index. */
  gitDir: string
  /** What all checkouts of the repository share. */
  commonDir: string
  /** The folder within the checkout, as git writes paths: empty, or with a slash at its end. */
  prefix: string
  /** One of these places has a name that isn't valid UTF-8, so git goes elsewhere. */
  isMisread?: true
}

type Checkout = Omit<Repository, 'prefix'>

/** Finds the repository of a folder by looking for it, which costs much less than asking git. */
export async function findRepository(folder: string): Promise<Repository | undefined> {
  await requireAnswer(folder)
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

/** The index of a repository with a million files has about 100 MB. */
export const MAX_GIT_FILE_BYTES = 256 * 1024 * 1024

/** The one that has just this folder as its root. */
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
  // Git ends with an error where a file leads nowhere, but looks further up past a folder that is no repository.
  if (gitDir === path && !(await isRepository(gitDir, commonDir))) return undefined
  isMisread ||= !isUtf8(shared)
  return { root, gitDir, commonDir, ...(isMisread && { isMisread: true as const }) }
}

/** The file in which git notes each commit that a checkout is moved to, if the folder is one. */
export async function movesOf(root: string): Promise<string | undefined> {
  const checkout = await findCheckout(root)
  return checkout && join(checkout.gitDir, 'logs', 'HEAD')
}

export async function requireRepository(folder: string): Promise<Repository> {
  const repository = await findRepository(folder)
  if (repository?.isMisread) throw misread()
  if (repository) return repository
  throw new HostError(404, 'not_a_repository', `${folder} is not in a git repository.`)
}

/** Such names can't be followed here, but git would, and do what the settings there say. */
export const misread = () =>
  new HostError(
    422,
    'repository_misread',
    "This repository's settings can't be checked: a folder on the way to them has a name that is not valid UTF-8. Rename it in a terminal.",
  )

/** Worktrees and submodules have a file in place of the folder, which says where that is. */
function readLink(path: string, link: Buffer): string | undefined {
  const target = /^gitdir: ([^]+)$/.exec(asPath(link))?.[1]
  return target && resolve(dirname(path), target)
}

/** Just as git reads it: a name may end with a space, and a folder without it may lie beside it. */
const asPath = (text: Buffer) =>
  text
    .toString('utf8')
    .replace(/[\r\n]+$/, '')
    .replace(/\0[^]*$/, '')

/**
 * Decides as git does. Settings are checked before git follows them (`repositoryPrograms.ts`), and those of another
 * folder would tell nothing.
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
  // Old repositories have a link, which leads nowhere once its branch is packed.
  const link = await readlink(path).catch(() => undefined)
  if (link !== undefined) return link.startsWith('refs/')
  const start = (await readForeignFile(path).catch(() => Buffer.alloc(0))).subarray(0, MAX_HEAD)
  return /^(ref:[ \t\r\n]*refs\/|[\da-fA-F]{40})/.test(start.toString('latin1'))
}

/** Git reads no more of it. */
const MAX_HEAD = 255
