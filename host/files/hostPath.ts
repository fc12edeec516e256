import { accessSync, constants, realpathSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import nodePath, { isAbsolute, resolve, type PlatformPath } from 'node:path'
import { HostError } from '../http/hostError.ts'

/* Paths of this machine, as people type them and as other programs print them. */

export function expandHome(path: string): string {
  return path.replace(/^~(?=[\\/]|$)/, () => homedir())
}

/** Clients make a full path of `~/a.png` in an agent's text. */
export const expandHomeBelowRoot = (path: string): string => expandHome(path.replace(/^[\\/](?=~[\\/])/, ''))

/** On Windows git prints slashes where the system has backslashes, and case means nothing. */
export function isSamePath(one: string, other: string, platform: PlatformPath = nodePath): boolean {
  return platform.relative(one, other) === ''
}

/** Also where one of them leads through a link: programs tell where they really are. */
export const isSameFolder = (one: string, other: string): boolean =>
  isSamePath(one, other) || isSamePath(realPathOf(one), realPathOf(other))

function realPathOf(path: string): string {
  try {
    return realpathSync.native(path)
  } catch {
    return path
  }
}

/** The same for all spellings that may mean one file: many disks tell neither case nor the ways to write an umlaut apart. */
export const foldPath = (path: string): string => path.normalize().toLowerCase()

/** A relative path would mean a place below wherever the host was started. */
export const isFullPath = (typed: string) => isAbsolute(expandHome(typed)) && !typed.includes('\0')

/** Windows signs the user in at the machine that such a path names as soon as anybody looks whether it exists. */
export const isOnNetwork = (path: string, platform: NodeJS.Platform = process.platform): boolean =>
  platform === 'win32' && /^[\\/]{2}/.test(path)

/** For what people type: `~` may begin it. */
export function requireFullPath(typed: string): string {
  if (isFullPath(typed)) return resolve(expandHome(typed))
  throw new HostError(
    422,
    'invalid_project_path',
    `"${typed}" is not a full path. Name the folder from the top, or from ~.`,
  )
}

/** For what clients send. */
export function requireAbsolute(path: string): string {
  if (isAbsolute(path)) return path
  throw new HostError(400, 'invalid_path', `"${path}" is not a full path.`)
}

/** The full path of a folder that can be worked in, or a refusal that says why not. */
export function requireFolder(typed: string): string {
  const path = requireFullPath(typed)
  const reason = whyNoFolder(path)
  if (reason === undefined) return path
  // Not the code for an invalid path: clients show one sentence of their own for that.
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
    return isForbidden ? `You have no permission to open ${path}.` : `There is no folder ${path}.`
  }
}
