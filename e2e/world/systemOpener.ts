import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Place } from './place.ts'

type Folders = Pick<Place, 'bin'>

/**
 * Installs a fake `xdg-open`, with which desktop windows open pages and files in the system's other programs. It
 * only stores their address.
 */
export const installOpener = ({ bin }: Folders): void =>
  writeFileSync(join(bin, 'xdg-open'), `#!/bin/sh\necho "$1" > '${bin}/opened'\n`, { mode: 0o755 })

/** Returns the address that was opened last, or an empty text. */
export function lastOpened({ bin }: Folders): string {
  const log = join(bin, 'opened')
  return existsSync(log) ? readFileSync(log, 'utf8').trim() : ''
}
