import { createHash } from 'node:crypto'
import { homedir } from 'node:os'
import { join, relative } from 'node:path'

/**
 * Where a browser finds and keeps what is ours: in the data folder. One from a Snap may not touch what is hidden in the
 * user's home, as that folder usually is, nor anything outside. It has a folder of its own there.
 */
export function engineFolder(program: string | undefined, dataDir: string, home = homedir()): string {
  const snap = /\/snap\/bin\/([^/]+)$/.exec(program ?? '')?.[1]
  if (!snap || !relative(home, dataDir).startsWith('.')) return dataDir
  const name = createHash('sha256').update(dataDir).digest('hex').slice(0, 12)
  return join(home, 'snap', snap, 'common', `quorvane-${name}`)
}
