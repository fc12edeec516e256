import { statSync } from 'node:fs'
import { join } from 'node:path'
import type { HostContext } from '../hostContext.ts'
import type { AgentDefinition } from './agentTable.ts'
import { resolveCmdShim } from './resolveCmdShim.ts'
import { findExecutable } from './findExecutable.ts'
import { copiesFolder, readOwnCopies, type OwnCopy } from './install/ownCopies.ts'

/**
 * What is installed of an agent on this machine. `mark` changes when any of its programs does. Without its
 * adapter, an agent can only show its own interface in a terminal.
 */
export type Located =
  | { state: 'absent'; mark: '' }
  | { state: 'needs-adapter'; mark: string; program: string; runnable: AgentDefinition }
  | { state: 'ready'; mark: string; runnable: AgentDefinition }

type Host = Pick<HostContext, 'store' | 'dataDir' | 'agentPath'>

export function locateAgent(
  host: Host,
  definition: AgentDefinition,
  copy: OwnCopy | undefined = readOwnCopies(host)[definition.profile?.driver ?? definition.kind],
): Located {
  const { adapts, profile } = definition
  const kind = profile?.driver ?? definition.kind
  const program = adapts && findExecutable(adapts.program, host.agentPath)
  const own =
    copy &&
    (program || !copy.needsProgram) &&
    findExecutable(definition.command, join(copiesFolder(host, kind), copy.folder, 'node_modules', '.bin'))
  // Prefer the copy of the program that the host has installed. It's newer than the user's, or the only one.
  const interactive =
    own && definition.interactive === definition.command
      ? own
      : definition.interactive && findExecutable(definition.interactive, host.agentPath)
  if (own && program && copy.needsProgram) {
    const runnable = {
      ...definition,
      interactive,
      command: own,
      env: { ...definition.env, [adapts.variable]: resolveCmdShim(program) },
    }
    return { state: 'ready', mark: markOf(own, program), runnable }
  }
  const command = own || findExecutable(definition.command, host.agentPath)
  if (command)
    return { state: 'ready', mark: markOf(command), runnable: { ...definition, interactive, command } }
  if (!program) return { state: 'absent', mark: '' }
  return { state: 'needs-adapter', mark: markOf(program), program, runnable: { ...definition, interactive } }
}

/**
 * Identifies files by their `ctime`, because package managers set the other times to when the package was
 * built.
 */
function markOf(...paths: string[]): string {
  return paths.map((path) => `${path} ${statSync(path, { throwIfNoEntry: false })?.ctimeMs}`).join(' ')
}
