import { createHash } from 'node:crypto'
import { homedir } from 'node:os'
import { join, relative } from 'node:path'

/**
 * Returns the folder for a browser's profile and extension. This is normally the data folder, which is often
 * a hidden folder in the user's home. A browser that was installed as a Snap can't access hidden folders
 * there, nor anything outside the home, so it gets a folder of its own.
 */
export function engineFolder(program: string | undefined, dataDir: string, home = homedir()): string {
  const snap = /\/snap\/bin\/([^/]+)$/.exec(program ?? '')?.[1]
  if (!snap || !relative(home, dataDir).startsWith('.')) return dataDir
  const name = createHash('sha256').update(dataDir).digest('hex').slice(0, 12)
  return join(home, 'snap', snap, 'common', `quorvane-${name}`)
}
