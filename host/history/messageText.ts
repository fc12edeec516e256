import type { MessageContentPart } from '../../renderer/contracts/records/threads/promptSegment.ts'

/** What a user's message says, without its pictures. */
export function messageText(content: readonly MessageContentPart[] = []): string {
  return content.map(partText).join('')
}

function partText(part: MessageContentPart): string {
  if (part.kind === 'diff_comment') return `${part.path}:${part.lineNumber} ${part.body}\n`
  if ('text' in part) return part.text
  if (part.kind === 'file' && part.source !== 'attachment') return `@${part.path}`
  const name = part.kind === 'thread' ? part.title : 'name' in part && part.name
  return name ? `@${name}` : ''
}
