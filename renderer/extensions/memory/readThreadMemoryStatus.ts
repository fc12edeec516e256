import { type MemoryStatus, MemoryStatusSchema } from '../../contracts/records/extensions/memory.ts'
import { callHost } from '../../runtime/bridge.ts'

/** Reads the status from this window's own host. */
export async function readThreadMemoryStatus(threadId?: string): Promise<MemoryStatus> {
  return MemoryStatusSchema.parse(await callHost('memoryCommand', { action: 'status', threadId }))
}
