import { accessSync, constants, realpathSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import nodePath, { isAbsolute, resolve, type PlatformPath } from 'node:path'
import { HostError } from '../http/hostError.ts'

/* Helpers for paths on this machine, as users type them and as other programs print them. */

export function expandHome(path: string): string {
  return path.replace(/^~(?=[\\/]|$)/, () => homedir())
}

/** Expands `~` also after a leading slash: clients turn `~/a.png` in an agent's text into `/~/a.png`. */
export const expandHomeBelowRoot = (path: string): string => expandHome(path.replace(/^[\\/](?=~[\\/])/, ''))

/**
 * Whether two spellings name the same path. On Windows, Git prints slashes instead of
 * backslashes, and case doesn't matter.
 */
export function isSamePath(one: string, other: string, platform: PlatformPath = nodePath): boolean {
  return platform.relative(one, other) === ''
}

/** Like `isSamePath`, but also resolves links, since programs often print a folder's real path. */
export const isSameFolder = (one: string, other: string): boolean =>
  isSamePath(one, other) || isSamePath(realPathOf(one), realPathOf(other))

function realPathOf(path: string): string {
  try {
    return realpathSync.native(path)
  } catch {
    return path
  }
}

/**
 * Returns a key that is equal for all spellings of a path. Many file systems ignore case and the
 * Unicode form of accented letters.
 */
export const foldPath = (path: string): string => path.normalize().toLowerCase()

/** Rejects relative paths, which would depend on the folder in which the host was started. */
export const isFullPath = (typed: string) => isAbsolute(expandHome(typed)) && !typed.includes('\0')

/**
 * Whether the path is on a network share. Merely checking whether such a path exists makes Windows sign in to
 * the named machine with the user's account.
 */
export const isOnNetwork = (path: string, platform: NodeJS.Platform = process.platform): boolean =>
  platform === 'win32' && /^[\\/]{2}/.test(path)

/** Resolves a path that the user typed, which may start with `~`. */
export function requireFullPath(typed: string): string {
  if (isFullPath(typed)) return resolve(expandHome(typed))
  throw new HostError(
    422,
    'invalid_project_path',
    `"${typed}" is not a full path. Enter the whole path, or one that starts with ~.`,
  )
}

export function requireAbsolute(path: string): string {
  if (isAbsolute(path)) return path
  throw new HostError(400, 'invalid_path', `"${path}" is not a full path.`)
}

/** Returns the full path of a folder that can be used as a project, or throws an error with the reason. */
export function requireFolder(typed: string): string {
  const path = requireFullPath(typed)
  const reason = whyNoFolder(path)
  if (reason === undefined) return path
  // Not `invalid_project_path`: clients replace that error's message with a general one.
  throw new HostError(422, 'project_folder_missing', reason)
}

function whyNoFolder(path: string): string | undefined {
  try {
    if (!statSync(path).isDirectory()) return `${path} is a file, not a folder.`
    accessSync(path, constants.R_OK | constants.X_OK)
    return undefined
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    const isForbidden = code === 'EACCES' || code === 'EPERM'
    return isForbidden ? `You have no permission to open ${path}.` : `The folder ${path} doesn't exist.`
  }
}
