import type { HostRuntimeItem } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { ThreadSnapshot } from '../../renderer/contracts/records/threads/threadSnapshot.ts'
import type { TestClient } from './testClient.ts'

/** Returns a line for each item of a conversation, such as `user: Hi` or `command success: pwd > /home`. */
export async function readConversation(client: TestClient, threadId: string): Promise<string[]> {
  const { runtimeItems } = await client.get<ThreadSnapshot>(`/api/threads/${threadId}/history`)
  return runtimeItems.map(toLine)
}

export function toLine({ type, payload, streams }: HostRuntimeItem): string {
  switch (type) {
    case 'user_message':
      return `user: ${(payload.content as { text?: string }[]).map(({ text }) => text).join('')}`
    case 'assistant_message':
      return `agent: ${streams.assistant_text}`
    case 'command_execution':
      return `command ${payload.status}: ${payload.command ?? payload.title} > ${streams.command_output ?? ''}`
    case 'error':
      return `error: ${payload.message}`
    case 'plan':
      return `plan: ${(payload.steps as { step: string }[]).map(({ step }) => step).join(', ')}`
    default:
      return `${type} ${payload.status}: ${payload.title}`
  }
}
