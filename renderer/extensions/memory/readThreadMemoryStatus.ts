import { type MemoryStatus, MemoryStatusSchema } from '../../contracts/records/extensions/memory.ts'
import { callHost } from '../../runtime/bridge.ts'

/** Returns how agents use the memories on this window's own host, in one thread or in general. */
export async function readThreadMemoryStatus(threadId?: string): Promise<MemoryStatus> {
  return MemoryStatusSchema.parse(await callHost('memoryCommand', { action: 'status', threadId }))
}
