import type { ThreadTitleCommand } from '../../contracts/records/agents/capabilities.ts'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import { pathBaseName } from '../../runtime/values/fileTypes.ts'
import { threadMentionLabel } from '../../runtime/values/segments.ts'

/** Returns the words of a prompt. Mentions become names; attachments and quoted text are left out. */
export function promptTitleText(prompt: string, segments?: readonly PromptSegment[]): string {
  if (!segments?.length) return prompt.trim()
  return segments.map(segmentWords).join('').trim()
}

function segmentWords(segment: PromptSegment): string {
  switch (segment.kind) {
    case 'text':
      return segment.selection ? '' : segment.content
    case 'file':
      return pathBaseName(segment.path)
    case 'skill':
      return segment.invocation
    case 'mcp':
      return segment.name
    case 'thread':
      return threadMentionLabel(segment)
    case 'diff_comment':
      return `${segment.body}\n`
    case 'attachment':
      return ''
  }
}

/**
 * Returns the part of a prompt from which the thread's title is made. For some slash commands, that is the
 * text after the command's name. Empty if that text only controls the command.
 */
export function titlePromptFor(text: string, commands: readonly ThreadTitleCommand[] = []): string {
  const [, name, argument = ''] = /^\/?(\S+)\s*([\s\S]*)$/.exec(text.trim()) ?? []
  const command =
    text.trim().startsWith('/') && commands.find((each) => each.command.replace(/^\//, '') === name)
  if (!command) return text.trim()
  if (command.controlArguments?.includes(argument.trim())) return ''
  const [, first = '', rest = ''] = /^(\S*)\s*([\s\S]*)$/.exec(argument) ?? []
  return (command.argumentSubcommands?.includes(first) ? rest : argument).trim()
}
