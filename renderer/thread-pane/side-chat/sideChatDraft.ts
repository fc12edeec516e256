import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import { askingPolicy } from '../../contracts/records/agents/capabilities.ts'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import type { SideChatDraft, SideChatEntry, SideChatSelection } from '../../contracts/shell/sideChat.ts'
import { isImageFile } from '../../runtime/values/fileTypes.ts'
import { segmentsToPromptText } from '../../runtime/values/segments.ts'
import { attachmentName, attachmentSegments } from '../../state/drafts/draftAttachments.ts'
import type { DraftContent } from '../../state/drafts/draftContent.ts'

/*
 * The desktop shell stores a draft as a text (`prompt`) and a list of segments. If the user has only written
 * a question below some quotes, the segments contain the quotes, but only `prompt` contains the question.
 */

const GAP = '\n\n'

type TextSegment = Extract<PromptSegment, { kind: 'text' }>

const text = (content: string): TextSegment => ({ kind: 'text', content })
const isText = (segment: PromptSegment): segment is TextSegment => segment.kind === 'text'
const isQuote = (segment: PromptSegment): segment is TextSegment =>
  isText(segment) && segment.selection === true
const contentsOf = (segments: TextSegment[]) => segments.map(({ content }) => content)

export function draftContentFromSideChatEntry({ prompt, segments = [] }: SideChatDraft): DraftContent {
  const attachments = segments.flatMap((segment, index) => {
    if (segment.kind !== 'attachment') return []
    const { path, mimeType } = segment
    const file = {
      // Unique, so that the files stay apart when two drafts are merged.
      id: `side-att-${index}-${path}`,
      path,
      name: attachmentName(path),
      isImage: isImageFile(path, mimeType),
    }
    return { ...file, ...(mimeType && { mimeType }) }
  })
  const rest = segments.filter(({ kind }) => kind !== 'attachment')
  if (rest.length === 0) return { attachments, segments: prompt ? [text(prompt)] : [] }
  if (!rest.every(isQuote)) return { attachments, segments: rest }

  const quotes = rest.flatMap((quote, index) => (index > 0 ? [text(GAP), quote] : quote))
  const quoted = contentsOf(rest).join(GAP)
  if (!prompt || prompt === quoted) return { attachments, segments: quotes }
  const question = prompt.startsWith(quoted + GAP) ? prompt.slice(quoted.length + GAP.length) : prompt
  return { attachments, segments: [...quotes, text(GAP + question)] }
}

export function sideChatPromptFromDraft({ segments, attachments }: DraftContent) {
  const files = attachmentSegments(attachments)
  const quotes = segments.filter(isQuote)
  const bodyStart = segments.findIndex(
    (each) => isText(each) && !each.selection && each.content.trim() !== '',
  )
  const body = bodyStart < 0 ? [] : segments.slice(bodyStart).filter(isText)
  if (quotes.length === 0 || !segments.every(isText) || body.some(isQuote))
    return { prompt: segmentsToPromptText(segments), segments: [...files, ...segments] }
  const parts = [...contentsOf(quotes), contentsOf(body).join('').trimStart()]
  return { prompt: parts.filter(Boolean).join(GAP), segments: [...files, ...quotes] }
}

/**
 * Starts the side chat outside plan mode, because a question needs an answer, not a plan. The user hasn't
 * granted this agent the permissions that apply once a plan is approved, so the agent must ask before it
 * acts. An agent that can't ask stays in plan mode.
 */
export function initialSideChatSelection(
  { selection, source }: SideChatEntry,
  agents: readonly AgentStatus[],
): SideChatSelection {
  const { agentKind, agentInstanceId, config } = source
  const agent = agents.find(({ kind }) => kind === agentKind)
  const approvalPolicy = agent && askingPolicy(agent.capabilities)
  return (
    selection ?? {
      agentKind,
      ...(agentInstanceId && { agentInstanceId }),
      config:
        config.mode === 'plan' && approvalPolicy ? { ...config, mode: 'agent', approvalPolicy } : config,
    }
  )
}
