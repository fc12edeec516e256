import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'

/**
 * Folders in which installers put programs. They add them to the PATH of new
 * shells, but not to that of a running host.
 */
const INSTALLER_FOLDERS = [
  '.local/bin',
  '.claude/local',
  '.opencode/bin',
  '.opencode2/node_modules/.bin',
  '.kimi-code/bin',
]

export function agentSearchPath(): string {
  return [process.env.PATH ?? '', ...INSTALLER_FOLDERS.map((folder) => join(homedir(), folder))].join(
    delimiter,
  )
}
