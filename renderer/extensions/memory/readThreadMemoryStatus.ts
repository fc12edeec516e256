import { type MemoryStatus, MemoryStatusSchema } from '../../contracts/records/extensions/memory.ts'
import { callHost } from '../../runtime/bridge.ts'

/** Only the window's own host is asked. */
export async function readThreadMemoryStatus(threadId?: string): Promise<MemoryStatus> {
  return MemoryStatusSchema.parse(await callHost('memoryCommand', { action: 'status', threadId }))
}
