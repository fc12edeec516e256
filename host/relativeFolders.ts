import { delimiter, isAbsolute } from 'node:path'
import { expandHome } from './files/hostPath.ts'

let pathAtStart: string | undefined
let cleanedPath: string | undefined

/**
 * Removes relative folders, such as `./node_modules/.bin`, from the PATH of this process and of all programs
 * that it starts. Otherwise, a project could provide its own `git`.
 */
export function removeRelativeFolders(): void {
  // The desktop app calls this again when it restarts its host in the same process.
  if (cleanedPath !== undefined && process.env.PATH === cleanedPath) return
  pathAtStart = process.env.PATH
  const folders = (pathAtStart ?? '')
    .split(delimiter)
    // Shells also find programs in `~/bin`.
    .map(expandHome)
    .filter((folder) => isAbsolute(folder.replaceAll('"', '')))
  if (folders.length > 0) process.env.PATH = folders.join(delimiter)
  // An empty PATH would mean the current folder. Without PATH, the system's own folders are searched.
  else delete process.env.PATH
  cleanedPath = process.env.PATH
}

/** Returns the PATH with which the user has started this process, for terminals. */
export const typedPath = (): string | undefined => pathAtStart ?? process.env.PATH
