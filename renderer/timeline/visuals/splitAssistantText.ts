/*
 * Splits an agent's answer into plain markdown and the visuals that are written as fenced blocks
 * with a `quorvane-html-v…` or `quorvane-visual-v…` info string. One pass over the lines tracks
 * the open fence and the visual being filled, and appends each line to the segment it belongs to.
 */
import type { HtmlVisualFileSegment } from '../../agents/transcript/splitHtmlVisualFileReferences.ts'
import { closesFence, linesOf, readFence, type Fence } from '../markdown/text/fences.ts'

/** `visual` contains HTML, `native` contains JSON. `complete` means that the closing fence has arrived. */
type VisualSegment = {
  kind: 'visual' | 'native'
  version: number
  title: string
  source: string
  complete: boolean
}

export type AssistantTextSegment = HtmlVisualFileSegment | VisualSegment

const VISUAL_INFO = /^quorvane-(html|visual)-v(\d+)(?:[ \t]+(.*))?$/
const MAX_TITLE_LENGTH = 200

export function splitAssistantText(text: string): AssistantTextSegment[] {
  if (!text.includes('quorvane-')) return [{ kind: 'markdown', text }]
  const segments: AssistantTextSegment[] = []
  let open: Fence | undefined
  let visual: VisualSegment | undefined
  for (const line of linesOf(text)) {
    const isClosing = open !== undefined && closesFence(line, open)
    const opening = open ? undefined : readFence(line)
    // While a fence is open, no line is read as an opening, so a visual quoted in a code block
    // stays markdown.
    open = isClosing ? undefined : (open ?? opening)
    const [, kind, version, title = ''] = VISUAL_INFO.exec(opening?.info ?? '') ?? []
    const last = segments.at(-1)
    if (kind) {
      visual = {
        kind: kind === 'html' ? 'visual' : 'native',
        version: Number(version),
        title: title.slice(0, MAX_TITLE_LENGTH),
        source: '',
        complete: false,
      }
      segments.push(visual)
    } else if (visual && !visual.complete) {
      // Only the fence's own closing line ends the source; if the text stops earlier, `complete`
      // stays false.
      if (isClosing) visual.complete = true
      else visual.source += line
    } else if (last?.kind === 'markdown') {
      last.text += line
    } else {
      segments.push({ kind: 'markdown', text: line })
    }
  }
  return segments
}
