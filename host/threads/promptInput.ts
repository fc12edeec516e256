import { readFileSync, statSync } from 'node:fs'
import { basename, extname, isAbsolute, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { ContentBlock, PromptCapabilities } from '@agentclientprotocol/sdk/unstable'
import type {
  MessageContentPart,
  PromptSegment,
} from '../../renderer/contracts/records/threads/promptSegment.ts'
import type { ThreadConfig } from '../../renderer/contracts/records/threads/threadConfig.ts'
import type {
  ClientContext,
  QuestionAnswerRecord,
} from '../../renderer/contracts/records/threads/threadInput.ts'
import { HostError } from '../http/hostError.ts'

/** What the user sends to an agent. */
export type PromptInput = {
  prompt: string
  segments?: readonly PromptSegment[]
  config: ThreadConfig
  clientContext?: ClientContext
  questionAnswer?: QuestionAnswerRecord
  /** What was said before, for an agent that was not there. */
  transcript?: string
  /** What the apps in the conversation tell the agent. */
  appContext?: string | undefined
  /** What was said in another thread. An agent knows nothing of those that a message mentions. */
  readThread?: (threadId: string) => string
}

const IMAGE_TYPES: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
}

/** No model takes a larger one; the agent is told where it lies. */
const MAX_IMAGE_BYTES = 20 * 1024 * 1024
/** More than any model reads, and little enough for a frame and for a page of the history. */
const MAX_MESSAGE_LENGTH = 2_000_000

export function refuseOverlongMessage({ prompt, segments }: Pick<PromptInput, 'prompt' | 'segments'>): void {
  if (
    JSON.stringify(prompt).length <= MAX_MESSAGE_LENGTH &&
    JSON.stringify(segments ?? []).length <= MAX_MESSAGE_LENGTH
  )
    return
  throw new HostError(413, 'message_too_long', 'This message is too long. Attach the text as a file instead.')
}

/** The input as the agent gets it. */
export function toPromptBlocks(
  { prompt, segments = [], clientContext, transcript, appContext, readThread }: PromptInput,
  cwd: string,
  capabilities: PromptCapabilities = {},
): ContentBlock[] {
  const background = [
    transcript ? `The conversation so far, which you have no memory of:\n\n${transcript}` : '',
    clientContext?.conversationSnapshot
      ? `Background from another conversation:\n\n${clientContext.conversationSnapshot.text}`
      : '',
    ...(readThread ? mentionedThreads(segments, readThread) : []),
    focusText(clientContext),
    appContext ?? '',
  ]
  const said = segments.length
    ? segments.flatMap((segment) => toBlocks(segment, cwd, capabilities))
    : [text(prompt)]
  const known = background.filter(Boolean).map((part) => ({ ...text(part), _meta: { background: true } }))
  return isSlashCommand(said) ? [...said, ...known] : [...known, ...said]
}

/** Agents take a message for a command only when that comes first. */
export function isSlashCommand([first]: readonly ContentBlock[]): boolean {
  return first?.type === 'text' && first.text.startsWith('/')
}

function toBlocks(segment: PromptSegment, cwd: string, { image }: PromptCapabilities): ContentBlock[] {
  switch (segment.kind) {
    case 'text':
      return segment.content ? [text(segment.content)] : []
    case 'file':
    case 'attachment': {
      const path = isAbsolute(segment.path) ? segment.path : join(cwd, segment.path)
      const mimeType = ('mimeType' in segment && segment.mimeType) || IMAGE_TYPES[extname(path).toLowerCase()]
      if (segment.kind === 'attachment' && image && mimeType?.startsWith('image/') && canEmbed(path)) {
        return [{ type: 'image', mimeType, data: readFileSync(path).toString('base64') }]
      }
      return [{ type: 'resource_link', name: basename(path), uri: pathToFileURL(path).href }]
    }
    case 'skill':
      // An agent that is asked in words may never have heard of the skill.
      if (!segment.path || /^[/$]/.test(segment.invocation)) return [text(segment.invocation)]
      return [
        text(segment.invocation),
        { type: 'resource_link', name: segment.name, uri: pathToFileURL(segment.path).href },
      ]
    case 'mcp':
      return [text(`@${segment.name}`)]
    case 'thread':
      return [text(`@${segment.title || segment.threadId}`)]
    case 'diff_comment': {
      const place = `${segment.path}:${segment.side === 'old' ? '-' : '+'}${segment.lineNumber}`
      return [
        text(
          `Review comment on ${place} (${segment.staged ? 'staged' : 'unstaged'}):\n${segment.body.trim()}`,
        ),
      ]
    }
    default:
      return segment satisfies never
  }
}

/**
 * Reading a pipe or a device never ends, and the whole host would wait for it. A picture that is gone by now is for the
 * agent to miss: its message still counts.
 */
function canEmbed(path: string): boolean {
  const found = statSync(path, { throwIfNoEntry: false })
  return found !== undefined && found.isFile() && found.size <= MAX_IMAGE_BYTES
}

const text = (value: string): ContentBlock => ({ type: 'text', text: value })

function focusText(context: ClientContext | undefined): string {
  const tab = context?.browserFocus?.activeTab
  return tab?.url ? `The user looks at this page in the browser: ${tab.title ?? ''} ${tab.url}` : ''
}

function mentionedThreads(
  segments: readonly PromptSegment[],
  readThread: (threadId: string) => string,
): string[] {
  const titles = new Map(
    segments.flatMap((segment) =>
      segment.kind === 'thread' ? [[segment.threadId, segment.title || segment.threadId] as const] : [],
    ),
  )
  return [...titles].map(([threadId, title]) => {
    const said = readThread(threadId)
    return said && `The conversation "${title}", which the user mentions as @${title}:\n\n${said}`
  })
}

/** The input as a message of the timeline. */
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
      const mimeType = segment.mimeType || IMAGE_TYPES[extname(path).toLowerCase()]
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
