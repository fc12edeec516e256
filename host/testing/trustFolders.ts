import { trusted } from '../trust/trustedFolders.ts'

const strangers = new Set<string>()
const isKnown = trusted.get.bind(trusted)

/** Makes the user trust all folders of a test, except for those of `distrustFolder`. */
export function trustAllFolders(): void {
  trusted.get = (key) => isKnown(key) ?? (strangers.has(key) ? undefined : { commits: [] })
}

/** Makes a folder one that the user hasn't trusted yet. For a repository, this needs its root. */
export function distrustFolder(folder: string): void {
  trusted.delete(folder)
  strangers.add(folder)
}
