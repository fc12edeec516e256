import { isSameData } from '../../renderer/contracts/helpers/isSameData.ts'
import { discardFolder } from '../discardFolder.ts'
import type { HostContext } from '../hostContext.ts'
import type { Place } from '../trust/trustedPlace.ts'
import type { AgentSession } from './agentSession.ts'
import type { AgentDefinition } from './agentTable.ts'
import { makeTaskFolder } from './taskFolders.ts'

/**
 * The agent process of a thread, which also handles one-off tasks, such as writing titles. A separate process
 * for them would take seconds to start, and hundreds of megabytes.
 */
export type LentProgram = {
  session: Promise<AgentSession>
  /**
   * Returns the folder for one-off tasks, such as writing titles. All tasks share one folder: the agent's
   * process keeps in memory what it has read about each folder, and would grow with each new one.
   */
  errandFolder(host: Pick<HostContext, 'dataDir'>): Promise<Place>
}

type Lent = LentProgram & { definition: AgentDefinition }

const lent = new Set<Lent>()

/** Lets one-off tasks use the process of this session until it ends. */
export function lendProgram(definition: AgentDefinition, session: Promise<AgentSession>): void {
  const files = definition.withoutTools?.besideThread?.files
  if (!definition.withoutTools?.besideThread) return
  let folder: Promise<Place> | undefined
  const program: Lent = {
    definition,
    session,
    errandFolder: (host) => (folder ??= makeTaskFolder(host, files)),
  }
  lent.add(program)
  const forget = async () => {
    lent.delete(program)
    if (folder) await discardFolder(await folder)
  }
  session
    .then(({ exited }) => exited)
    .then(forget, forget)
    .catch(() => undefined)
}

/**
 * Finds a thread's agent process that a one-off task can share: one with the same settings, account and
 * secrets.
 */
export function findLentProgram(definition: AgentDefinition): LentProgram | undefined {
  return [...lent].findLast((program) => isSameData(setUpOf(program.definition), setUpOf(definition)))
}

const setUpOf = ({ kind, command, args, env = {}, secretEnv = {}, home, signIns }: AgentDefinition) => ({
  kind,
  signIns,
  command,
  args,
  env,
  secretEnv,
  home,
})
