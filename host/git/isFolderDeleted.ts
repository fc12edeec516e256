import { existsSync, readdirSync, realpathSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname } from 'node:path'
import { isInside } from '../files/projectPath.ts'

/**
 * Whether a folder was deleted. If its parent folder is missing as well, it only counts as deleted in the
 * user's home, because elsewhere, the disk may only be unplugged.
 */
export function isFolderDeleted(folder: string): boolean {
  if (existsSync(folder)) return false
  return (
    existsSync(dirname(folder)) ||
    // In earlier versions, interrupted merges left worktrees in a temporary folder, which the system deletes as
    // a whole. So here, a missing parent folder doesn't mean that a disk is unplugged.
    folder.includes(MERGE_FOLDER) ||
    isInHome(folder)
  )
}

/**
 * Whether a folder is probably missing because its disk is unplugged. The parent folder is then an empty
 * mount point. Doesn't apply to the user's home, where an empty parent folder more likely means that the
 * folder was deleted.
 */
export function isDiskMissing(folder: string): boolean {
  try {
    return !isInHome(folder) && readdirSync(dirname(folder)).length === 0
  } catch {
    return false
  }
}

export function isInHome(folder: string): boolean {
  const home = homedir()
  return existsSync(home) && isInside(realpathSync(home), folder)
}

/** The start of the name of temporary folders for merges into other branches. */
export const MERGE_FOLDER = 'quorvane-merge-'
