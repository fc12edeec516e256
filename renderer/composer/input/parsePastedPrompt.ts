import type { SlashCommandEntry } from '../../contracts/records/agents/capabilities.ts'
import { skillSegmentFromFields, threadMentionLabel } from '../../runtime/values/segments.ts'
import type {
  McpMention,
  MentionCandidates,
  PluginMention,
  ThreadMention,
} from './mentions/buildMentionResults.ts'
import { commandLabel, isDollarCommand } from './slash/matchSlashCommand.ts'

export type PasteContext = {
  atEditorStart: boolean
  startsAtTokenBoundary: boolean
  followedByWhitespace: boolean
}

export type PastePiece =
  | { kind: 'text'; content: string }
  | { kind: 'slash_command'; command: SlashCommandEntry }
  | { kind: 'plugin'; plugin: PluginMention }
  | { kind: 'mcp'; server: McpMention }
  | { kind: 'thread'; thread: ThreadMention }

/**
 * A name to look for in pasted text, and the chip (`piece`) that replaces it. A name without a `piece` stays
 * text. It is only listed so that a shorter name at its start isn't replaced instead.
 */
type Label = { label: string; piece?: PastePiece }
type Found = { end: number; piece?: PastePiece }

/**
 * Turns names in pasted text into chips, if the user could have selected them from a list. Ignores code, and
 * names after "@" or "$" with different capitalization, so that the agent gets the text exactly as it was
 * pasted. Paths stay text, because only the host knows which files exist.
 */
export function parsePastedPrompt(
  text: string,
  context: PasteContext,
  commands: readonly SlashCommandEntry[],
  candidates: MentionCandidates,
): { pieces: PastePiece[]; enableMcpServerIds: string[] } {
  const mentionLabels = buildMentionLabelIndex(candidates)
  const skillLabels = longestFirst(
    commands
      .filter(isDollarCommand)
      .map((command) => ({ label: commandLabel(command), piece: { kind: 'slash_command', command } })),
  )

  function findAt(index: number): Found | undefined {
    const character = text[index]
    if (character === '/')
      return index === 0 && context.atEditorStart ? parseLeadingSlashCommand(text, commands) : undefined
    if (character === '`' || character === '~') {
      const end = fencedCodeBlockEnd(text, index) ?? inlineCodeEnd(text, index)
      return end === undefined ? undefined : { end }
    }
    if (index === 0 ? !context.startsAtTokenBoundary : /\S/.test(text.charAt(index - 1))) return undefined
    if (character === '$') return findLabel(text, index + 1, skillLabels)
    return findLabel(text, index + 1, mentionLabels)
  }

  const pieces: PastePiece[] = []
  let from = 0
  const addTextUpTo = (end: number) =>
    end > from && pieces.push({ kind: 'text', content: text.slice(from, end) })
  const starts = /^\/|[`~$@]/g
  for (let start = starts.exec(text); start; start = starts.exec(text)) {
    const found = findAt(start.index)
    if (found) starts.lastIndex = found.end
    if (!found?.piece) continue
    addTextUpTo(start.index)
    pieces.push(found.piece)
    from = found.end
  }
  addTextUpTo(text.length)
  if (from > 0 && from === text.length && !context.followedByWhitespace)
    pieces.push({ kind: 'text', content: ' ' })
  return { pieces, enableMcpServerIds: [...new Set(pieces.flatMap(serversToEnable))] }
}

function serversToEnable(piece: PastePiece): readonly string[] {
  if (piece.kind === 'plugin') return piece.plugin.enablesMcpServerIds ?? []
  return piece.kind === 'mcp' && !piece.server.enabled ? [piece.server.id] : []
}

export function buildMentionLabelIndex(candidates: MentionCandidates): Label[] {
  const { pluginMentions = [], mcpMentions = [], crewMentions = [], threadMentions = [] } = candidates
  const under = (labels: readonly string[], piece?: PastePiece) => labels.map((label) => ({ label, piece }))
  return longestFirst([
    ...pluginMentions
      .filter(({ command }) => skillSegmentFromFields(command))
      .flatMap((plugin) => under([plugin.name], { kind: 'plugin', plugin })),
    ...mcpMentions.flatMap((server) => under([server.name], { kind: 'mcp', server })),
    ...under(crewMentions.map(({ label }) => label)),
    ...threadMentions.flatMap((thread) =>
      under([threadMentionLabel(thread), thread.threadId], { kind: 'thread', thread }),
    ),
  ])
}

/** Sorts by length, longest first. Labels of the same length keep their order. */
function longestFirst(labels: readonly Label[]): Label[] {
  return labels
    .map(({ label, piece }) => ({ label: label.trim(), piece }))
    .filter(({ label }) => label !== '')
    .toSorted((a, b) => b.label.length - a.label.length)
}

/** Punctuation only ends a name at the end of a word: "@git." mentions git, but "@git.txt" is a file. */
const TOKEN_END = /[.,;:!?)\]"']*(?:\s|$)/y

function findLabel(text: string, index: number, labels: readonly Label[]): Found | undefined {
  const match = labels.find(({ label }) => {
    TOKEN_END.lastIndex = index + label.length
    return text.startsWith(label, index) && TOKEN_END.test(text)
  })
  return match && { end: index + match.label.length, piece: match.piece }
}

export function parseLeadingSlashCommand(
  text: string,
  commands: readonly SlashCommandEntry[],
): Found | undefined {
  const typed = /^\/(\S*)/.exec(text)?.[1] ?? ''
  const name = typed.toLowerCase()
  const labelOf = (command: SlashCommandEntry) => commandLabel(command).toLowerCase()
  const afterPrefix = /^[^:]+:(.+)$/.exec(name)?.[1]
  const command =
    commands.find((each) => labelOf(each) === name || each.id.toLowerCase() === name) ??
    commands.find((each) => isDollarCommand(each) && labelOf(each) === afterPrefix)
  return command && { end: 1 + typed.length, piece: { kind: 'slash_command', command } }
}

/**
 * Returns the index after the code block that starts at `index`, or undefined if the block is never closed.
 */
export function fencedCodeBlockEnd(text: string, index: number): number | undefined {
  if (index > 0 && text[index - 1] !== '\n') return undefined
  const opening = /(`{3,}|~{3,}).*\n/y
  opening.lastIndex = index
  const fence = opening.exec(text)?.[1]
  if (!fence) return undefined
  const closing = new RegExp(`^${fence}+[^\\S\\n]*(?:\\n|$)`, 'gm')
  closing.lastIndex = opening.lastIndex
  return closing.test(text) ? closing.lastIndex : undefined
}

/**
 * Returns the index after an inline code span. It ends with as many backticks as it starts with, on the same
 * line.
 */
function inlineCodeEnd(text: string, index: number): number | undefined {
  const span = /(?<!`)(`+)(?!`).*?(?<!`)\1(?!`)/y
  span.lastIndex = index
  return span.test(text) ? span.lastIndex : undefined
}
