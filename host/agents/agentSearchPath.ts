import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'

/** Installers put programs here and add the folder to the PATH of new shells, which a running host does not have. */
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
