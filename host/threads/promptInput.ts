import { basename } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import type { ContentBlock } from '@agentclientprotocol/sdk/unstable'
import type {
  MessageContentPart,
  DiffCommentSegment,
  PromptSegment,
} from '../../renderer/contracts/records/threads/promptSegment.ts'
import type { ThreadConfig } from '../../renderer/contracts/records/threads/threadConfig.ts'
import type {
  ClientContext,
  QuestionAnswerRecord,
} from '../../renderer/contracts/records/threads/threadInput.ts'
import type { AgentDefinition } from '../agents/agentTable.ts'
import { HostError } from '../http/hostError.ts'
import { imageTypeOf, type NamedFiles, placeOf } from './namedFiles.ts'

/** What the user sends to an agent. */
export type PromptInput = {
  prompt: string
  segments?: readonly PromptSegment[]
  config: ThreadConfig
  clientContext?: ClientContext
  questionAnswer?: QuestionAnswerRecord
  /** The id of the message's item in the history. Messages between agents have none. */
  userMessageItemId?: string | undefined
  /** The earlier conversation, for an agent that doesn't know it. */
  transcript?: string
  /** Context for the agent from the MCP apps in the conversation. */
  appContext?: string | undefined
  /**
   * Returns the transcript of another thread. It is added for each thread that the message mentions, because
   * the agent doesn't know these threads.
   */
  readThread?: (threadId: string) => string
}

/**
 * More than any model can read, but small enough for a single WebSocket message and for a page of the
 * history.
 */
const MAX_MESSAGE_LENGTH = 2_000_000

export function refuseOverlongMessage({ prompt, segments }: Pick<PromptInput, 'prompt' | 'segments'>): void {
  if (
    JSON.stringify(prompt).length <= MAX_MESSAGE_LENGTH &&
    JSON.stringify(segments ?? []).length <= MAX_MESSAGE_LENGTH
  )
    return
  throw new HostError(413, 'message_too_long', 'This message is too long. Attach the text as a file instead.')
}

/** Converts the input into the blocks that the agent gets. */
export function toPromptBlocks(
  { prompt, segments = [], clientContext, transcript, appContext, readThread }: PromptInput,
  cwd: string,
  files: NamedFiles,
): ContentBlock[] {
  const said = segments.length
    ? joinTexts(commandFirst(segments).map((segment) => toBlocks(segment, cwd, files)))
    : [text(prompt)]
  const background = [
    transcript ? `The conversation so far, which you have no memory of:\n\n${transcript}` : '',
    clientContext?.conversationSnapshot
      ? `Background from another conversation:\n\n${clientContext.conversationSnapshot.text}`
      : '',
    ...(readThread ? mentionedThreads(segments, readThread) : []),
    appContext ?? '',
  ]
  const ofThisMoment = [focusText(clientContext), placesOfPictures(said)]
  said.push(...files.typed.map(fileLink))
  const known = [
    ...background.filter(Boolean).map((part) => ({ ...text(part), _meta: { background: true } })),
    ...ofThisMoment.filter(Boolean).map((part) => ({ ...text(part), _meta: { background: 'now' } })),
  ]
  return isSlashCommand(said) ? [...said, ...known] : [...known, ...said]
}

/**
 * Whether the message is a slash command. Call this before `arrangeCommand`, which may move the command to
 * the end.
 */
export function isSlashCommand(blocks: readonly ContentBlock[]): blocks is [ContentBlock, ...ContentBlock[]] {
  const [first] = blocks
  return first?.type === 'text' && first.text.startsWith('/')
}

/**
 * Puts a slash command where the agent expects it: before or after the rest of the message. Elsewhere, the
 * agent would take the command for text. Returns other messages unchanged.
 */
export function arrangeCommand(
  message: ContentBlock[],
  { readsCommandLast, dropsUnknownCommands }: Partial<AgentDefinition>,
): ContentBlock[] {
  if (!isSlashCommand(message)) return message
  const [command, ...others] = message
  if (readsCommandLast) return [...others, command]
  const told = placesOfFiles(command, others, dropsUnknownCommands)
  // Some agents join all texts, so put an empty line between the command and the next text.
  return [
    command,
    ...[...others, ...(told ? [text(told)] : [])].map((block) =>
      block.type === 'text' ? { ...block, text: `\n\n${block.text}` } : block,
    ),
  ]
}

/**
 * Lists the attached files that the command doesn't name. Some agents pass only texts to a
 * command, and the files would be lost.
 */
function placesOfFiles(command: ContentBlock, others: readonly ContentBlock[], areWords = false): string {
  const words = command.type === 'text' ? command.text : ''
  const isMeant = (block: ContentBlock) =>
    block.type === 'resource_link' ? !words.includes(block.name) : block.type === 'image' && areWords
  const paths = others
    .filter(isMeant)
    .flatMap((block) => ('uri' in block && block.uri?.startsWith('file:') ? fileURLToPath(block.uri) : []))
    // The command may pass these paths to a shell. File names are untrusted, so replace the characters that
    // have a meaning there.
    .map((path) => (areWords ? path.replaceAll(/[`$;&|<>\n\r]/g, '?') : path))
  return paths.length > 0 ? `The user attached these files:\n${paths.join('\n')}` : ''
}

/**
 * Moves a slash command to the front, because clients put attachments before it. Files that the command
 * mentions are added twice: as links like other files, and as text inside the command. Agents read a command
 * from a single text block, and some drop all other blocks.
 */
function commandFirst(segments: readonly PromptSegment[]): readonly PromptSegment[] {
  const written = segments.filter(({ kind }) => kind !== 'attachment')
  const [first] = written
  const start = first?.kind === 'text' ? first.content : first?.kind === 'skill' ? first.invocation : ''
  if (!start.startsWith('/')) return segments
  const words = written.map((segment) =>
    segment.kind === 'file' ? { kind: 'text' as const, content: `@${segment.path}` } : segment,
  )
  return [...words, ...segments.filter(({ kind }) => kind === 'attachment' || kind === 'file')]
}

/**
 * Joins adjacent texts. Agents may put a line break between two blocks, which
 * would split a sentence at each mention.
 */
function joinTexts(blocksOfSegments: readonly ContentBlock[][]): ContentBlock[] {
  const joined: ContentBlock[] = []
  for (const block of blocksOfSegments.flat()) {
    const last = joined.at(-1)
    if (block.type === 'text' && last?.type === 'text') joined.splice(-1, 1, text(last.text + block.text))
    else joined.push(block)
  }
  return joined
}

const fileLink = (path: string): ContentBlock => ({
  type: 'resource_link',
  name: basename(path),
  uri: pathToFileURL(path).href,
})

export function toldComment(comment: DiffCommentSegment): string {
  const place = `${comment.path}:${comment.side === 'old' ? '-' : '+'}${comment.lineNumber}`
  const said = `${comment.lineText ? `> ${comment.lineText}\n\n` : ''}${comment.body.trim()}`
  return `Review comment on ${place} (${comment.staged ? 'staged' : 'unstaged'}):\n${said}`
}

function toBlocks(segment: PromptSegment, cwd: string, { pictures }: NamedFiles): ContentBlock[] {
  switch (segment.kind) {
    case 'text':
      return segment.content ? [text(segment.content)] : []
    case 'file':
    case 'attachment': {
      const path = placeOf(segment.path, cwd)
      const picture = segment.kind === 'attachment' && pictures.get(path)
      return [picture ? { type: 'image', ...picture, uri: pathToFileURL(path).href } : fileLink(path)]
    }
    case 'skill':
      // Agents recognize a skill by the "/" or "$" before its name. Without these, the agent may not know the
      // skill, so also add a link to its file.
      if (!segment.path || /^[/$]/.test(segment.invocation)) return [text(segment.invocation)]
      return [
        text(segment.invocation),
        { type: 'resource_link', name: segment.name, uri: pathToFileURL(segment.path).href },
      ]
    case 'mcp':
      return [text(`@${segment.name}`)]
    case 'thread':
      return [text(`@${segment.title || segment.threadId}`)]
    case 'diff_comment':
      return [text(toldComment(segment))]
    default:
      return segment satisfies never
  }
}

const text = (value: string): ContentBlock => ({ type: 'text', text: value })

function focusText(context: ClientContext | undefined): string {
  const tab = context?.browserFocus?.activeTab
  return tab?.url ? `The user looks at this page in the browser: ${tab.title ?? ''} ${tab.url}` : ''
}

/**
 * Lists the paths of the attached pictures, because models see a picture without its name, and the user may
 * want the agent to use the file itself. The paths are plain text: some agents would follow a link, and send
 * the picture twice.
 */
function placesOfPictures(blocks: readonly ContentBlock[]): string {
  const paths = blocks.flatMap((block) =>
    block.type === 'image' && block.uri ? fileURLToPath(block.uri) : [],
  )
  return paths.length > 0 ? `The user attached these pictures, in this order:\n${paths.join('\n')}` : ''
}

/** Returns the transcripts of the threads that a message mentions, because the agent hasn't seen them. */
export function mentionedThreads(
  segments: readonly PromptSegment[],
  readThread: (threadId: string) => string,
): string[] {
  const titles = new Map(
    segments.flatMap((segment) =>
      segment.kind === 'thread' ? [[segment.threadId, segment.title || segment.threadId] as const] : [],
    ),
  )
  return [...titles].flatMap(([threadId, title]) => {
    const said = readThread(threadId)
    return said ? `What was said in the conversation that the user mentions as @${title}:\n\n${said}` : []
  })
}

/** Converts the input into the content of a timeline message. */
export function toMessageContent({ prompt, segments = [] }: PromptInput): MessageContentPart[] {
  const parts = segments.flatMap(toContentPart)
  if (parts.length > 0) return parts
  return prompt.trim() === '' ? [] : [{ kind: 'text', text: prompt }]
}

function toContentPart(segment: PromptSegment): MessageContentPart[] {
  switch (segment.kind) {
    case 'text':
      return segment.content ? [{ kind: 'text', text: segment.content }] : []
    case 'file':
      return [{ kind: 'file', path: segment.path, name: basename(segment.path), source: 'mention' }]
    case 'attachment': {
      const { path } = segment
      const mimeType = imageTypeOf(segment)
      const file = {
        path,
        name: basename(path),
        source: 'attachment' as const,
        ...(mimeType && { mimeType }),
      }
      return [{ kind: mimeType?.startsWith('image/') ? 'image' : 'file', ...file }]
    }
    case 'skill': {
      const { name, invocation, pluginId, pluginName } = segment
      return [
        { kind: 'skill', name, invocation, ...(pluginId && { pluginId }), ...(pluginName && { pluginName }) },
      ]
    }
    case 'mcp':
      return [{ kind: 'mcp', name: segment.name }]
    case 'thread':
      return [{ kind: 'thread', threadId: segment.threadId, title: segment.title ?? '' }]
    case 'diff_comment':
      return [{ ...segment }]
    default:
      return segment satisfies never
  }
}

/** Converts a timeline message back into input, as far as the timeline has kept it. */
export function toSegments(content: readonly MessageContentPart[] = []): PromptSegment[] {
  return content.flatMap((part): PromptSegment[] => {
    switch (part.kind) {
      case 'text':
        return [{ kind: 'text', content: part.text }]
      case 'image':
      case 'file': {
        const { path, mimeType, source } = part
        if (!path) return []
        return source === 'mention'
          ? [{ kind: 'file', path }]
          : [{ kind: 'attachment', path, ...(mimeType && { mimeType }) }]
      }
      case 'mcp':
        return [{ ...part, id: part.name }]
      default:
        return [part]
    }
  })
}
