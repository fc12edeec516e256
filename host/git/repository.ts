import { readFile, realpath, stat } from 'node:fs/promises'
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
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
}

/** Finds the repository of a folder by looking for it, which costs much less than asking git. */
export async function findRepository(folder: string): Promise<Repository | undefined> {
  const start = await realpath(folder).catch(() => undefined)
  if (start === undefined) return undefined
  for (let root = start; ; root = dirname(root)) {
    const gitDir = await readGitDir(join(root, '.git'))
    if (gitDir !== undefined) {
      const commonDir = await readFile(join(gitDir, 'commondir'), 'utf8').catch(() => '.')
      const inside = relative(root, start).split(sep).join('/')
      return { root, gitDir, commonDir: resolve(gitDir, commonDir.trim()), prefix: inside && `${inside}/` }
    }
    if (dirname(root) === root) return undefined
  }
}

export async function requireRepository(folder: string): Promise<Repository> {
  const repository = await findRepository(folder)
  if (repository) return repository
  throw new HostError(404, 'not_a_repository', `${folder} is not in a git repository.`)
}

/** Worktrees and submodules have a file in place of the folder, which says where that is. */
async function readGitDir(path: string): Promise<string | undefined> {
  const found = await stat(path).catch(() => undefined)
  if (found?.isDirectory()) return (await stat(join(path, 'HEAD')).catch(() => undefined)) ? path : undefined
  if (!found?.isFile()) return undefined
  const target = /^gitdir: (.+)$/m.exec(await readFile(path, 'utf8'))?.[1]?.trim()
  return target && (isAbsolute(target) ? target : resolve(dirname(path), target))
}
