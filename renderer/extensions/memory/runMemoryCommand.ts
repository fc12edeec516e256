import * as z from 'zod'
import {
  type MemoryCommand,
  type MemoryEntry,
  MemoryEntrySchema,
} from '../../contracts/records/extensions/memory.ts'
import { withClient } from '../../remote/clients/withClient.ts'
import { callHost } from '../../runtime/bridge.ts'

/** Runs a command on a paired host, or on this window's own if no key is given. */
export async function runMemoryCommand(
  connectionKey: string | undefined,
  command: MemoryCommand,
): Promise<unknown> {
  if (!connectionKey) return callHost('memoryCommand', command)
  const { result } = await withClient(connectionKey, (client) => client.memoryCatalog(command))
  return result
}

export async function readMemoryEntries(
  connectionKey: string | undefined,
  projectId: string | undefined,
): Promise<MemoryEntry[]> {
  const entries = await runMemoryCommand(connectionKey, { action: 'entries', projectId })
  return z.array(MemoryEntrySchema).parse(entries)
}
