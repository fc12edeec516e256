import type { RuntimeEvent } from '../renderer/contracts/records/threads/runtimeEvent.ts'

/** Returns one event of an agent at work. Messages and commands take turns, with a hundred events each. */
export function workEvent(threadId: string, position: number): RuntimeEvent {
  const itemId = `${Math.floor(position / 100)}`
  const isTool = Math.floor(position / 100) % 2 === 1
  if (position % 100 === 0) {
    const payload = isTool ? { name: 'Bash', args: { command: 'npm test' } } : {}
    const itemType = isTool ? 'tool_call' : 'assistant_message'
    return { type: 'item.started', threadId, itemId, itemType, payload }
  }
  if (position % 100 === 99) return { type: 'item.completed', threadId, itemId }
  const stream = isTool ? 'command_output' : 'assistant_text'
  return { type: 'content.delta', threadId, itemId, stream, delta: 'word ' }
}
