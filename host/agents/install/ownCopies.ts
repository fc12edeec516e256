import { join } from 'node:path'
import type { HostContext } from '../../hostContext.ts'
import { readHostValue, writeHostValue } from '../../store/hostValues.ts'

/** An agent that the host installed into its data folder. */
export type OwnCopy = {
  version: string
  installedAt: string
  /**
   * The name of the folder into which this version of the agent was installed. Each update gets another
   * folder beside it.
   */
  folder: string
  /**
   * Whether the host only installed an adapter, which connects the agent to the host. The agent's own program
   * must then be installed separately.
   */
  needsProgram: boolean
}

type Host = Pick<HostContext, 'store' | 'dataDir'>

const OWN_COPIES = 'agent-copies'

export function readOwnCopies({ store }: Host): Record<string, OwnCopy> {
  return readHostValue(store, OWN_COPIES) ?? {}
}

export function switchToCopy(host: Host, kind: string, copy: OwnCopy | undefined): void {
  writeHostValue(host.store, OWN_COPIES, { ...readOwnCopies(host), [kind]: copy })
}

export function copiesFolder({ dataDir }: Host, kind: string): string {
  // Windows doesn't allow colons in names.
  return join(dataDir, 'agents', kind.replace(':', '-'))
}
