import { existsSync, readdirSync, realpathSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname } from 'node:path'
import { isInside } from '../files/projectPath.ts'

/** By hand, or with others. On a disk that is only unplugged, more than the folder is missing. */
export function isFolderDeleted(folder: string): boolean {
  if (existsSync(folder)) return false
  return (
    existsSync(dirname(folder)) ||
    // A merge that was cut short left it, and the system has cleared its temporary files since.
    folder.includes(MERGE_FOLDER) ||
    isInHome(folder)
  )
}

/** Where a disk was mounted, an empty folder stays until it comes back. At home it rather held this folder alone. */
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

/** Begins the name of the folder in which a merge into another branch works. */
export const MERGE_FOLDER = 'quorvane-merge-'
