import type { MessageContentPart } from '../../renderer/contracts/records/threads/promptSegment.ts'

/** Returns the text of a user's message, without its images. */
export function messageText(content: readonly MessageContentPart[] = []): string {
  return content.map(partText).join('')
}

function partText(part: MessageContentPart): string {
  if (part.kind === 'diff_comment') return `${part.path}:${part.lineNumber} ${part.body}\n`
  if ('text' in part) return part.text
  if (part.kind === 'file' && part.source !== 'attachment') return `@${part.path}`
  const name = part.kind === 'thread' ? part.title : 'name' in part && part.name
  // Add a line break after the names of images and files. Otherwise, the next word would be joined to the
  // name, and searches wouldn't find it.
  const end = part.kind === 'image' || part.kind === 'file' ? '\n' : ''
  return name ? `@${name}${end}` : ''
}
