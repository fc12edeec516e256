import { chmodSync, mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

/**
 * Creates `~/.quorvane` if needed, and returns its path. Only the user may open it, because its worktrees
 * contain private code and copied files with secrets.
 */
export function ownHomeFolder(): string {
  const folder = join(homedir(), '.quorvane')
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    // The folder may be older than this rule.
    chmodSync(folder, 0o700)
  } catch {
    // Ignore the error: the next write to the folder reports the reason, such as a full disk.
  }
  return folder
}
