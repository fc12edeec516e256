import type { ThreadTitleCommand } from '../../contracts/records/agents/capabilities.ts'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import { pathBaseName } from '../../runtime/values/fileTypes.ts'
import { threadMentionLabel } from '../../runtime/values/segments.ts'

const MAX_TITLE_LENGTH = 60

/** A short title from the first words of a prompt; empty when it has none. */
export function makeThreadTitle(prompt: string): string {
  const { prose, code } = splitLines(prompt)
  const firstLine = [...prose, ...code].find((line) => /[\p{L}\p{N}]/u.test(line)) ?? ''
  const text = firstLine
    .replace(/^[\s#>*+-]+/, '')
    .replace(/\s+/g, ' ')
    .trim()
  if (text.length <= MAX_TITLE_LENGTH) return text
  const cut = text.slice(0, MAX_TITLE_LENGTH)
  const lastSpace = cut.lastIndexOf(' ')
  const words =
    lastSpace > MAX_TITLE_LENGTH / 2 ? cut.slice(0, lastSpace) : cut.replace(/[\uD800-\uDBFF]$/, '')
  return `${words.replace(/[\s,;:.]+$/, '')}…`
}

/** Blocks of code apart, and their fences left out: what is asked about them says more. */
function splitLines(prompt: string): { prose: string[]; code: string[] } {
  const lines = { prose: [] as string[], code: [] as string[] }
  let fence: string | undefined
  for (const line of prompt.split('\n')) {
    const mark = /^\s*(`{3,}|~{3,})([^`]*)$/.exec(line)
    if (fence === undefined && mark) fence = mark[1]
    else if (fence !== undefined && mark?.[1]!.startsWith(fence) && !mark[2]!.trim()) fence = undefined
    else lines[fence === undefined ? 'prose' : 'code'].push(line)
  }
  return lines
}

/** What a prompt says in words: mentions by their names, attachments and quoted text left out. */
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
 * The part of a prompt that names its subject. For some commands that is their argument; an argument that only
 * steers the command names nothing.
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
