import type { MessageContentPart } from '../../renderer/contracts/records/threads/promptSegment.ts'

/** What a user's message says, without its pictures. */
export function messageText(content: readonly MessageContentPart[] = []): string {
  return content.map((part) => ('text' in part ? part.text : 'name' in part ? `@${part.name}` : '')).join('')
}
