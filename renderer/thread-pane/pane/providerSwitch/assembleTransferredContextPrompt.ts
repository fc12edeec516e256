/*
 * Adds the conversation so far to a prompt for the next agent. The full history is saved as a file
 * and attached; if that fails, a shortened copy goes into the text. `prompt` and `segments`
 * describe the same message, so both get the same introduction.
 */
import {
  handoffContextIntro,
  handoffHistoryIntro,
} from '../../../contracts/records/threads/handoffContextIntro.ts'
import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import type { ExtractedContext } from '../../../contracts/records/threads/threadInput.ts'

// This text is English in every language, because it is written for agents.
const OMISSION = '\n\n[transferred context omitted]\n\n'
/**
 * Limits the history including the omission notice, but not the introduction or the user's prompt.
 * A saved file isn't shortened.
 */
const INLINE_MAX_CHARS = 50_000

type Input = { prompt: string; segments: PromptSegment[] | undefined }
type Options = Input & {
  threadId: string
  extractedContext: Pick<ExtractedContext, 'summary' | 'sourceProvider' | 'contentKind'> | null
  saveContext: (file: { threadId: string; content: string }) => Promise<string>
}

/** Puts the conversation so far in front of a prompt: as a file, or as text if no file can be saved. */
export async function assembleTransferredContextPrompt(options: Options): Promise<Input> {
  const { threadId, prompt, segments, extractedContext, saveContext } = options
  if (!extractedContext) return { prompt, segments }
  const { summary } = extractedContext
  // A prompt without segments becomes one text segment, so that the user's words aren't lost from
  // the list.
  const own = segments ?? [text(prompt)]
  try {
    const path = await saveContext({ threadId, content: summary })
    const header = `${handoffContextIntro(extractedContext)}\n\n`
    const file = { kind: 'attachment', path, mimeType: 'text/markdown' } as const
    // The path is added only to the segments.
    return { prompt: header + prompt, segments: [text(header), file, text('\n\n'), ...own] }
  } catch {
    const block = `${handoffHistoryIntro(withoutMiddle(summary))}\n\n`
    return { prompt: block + prompt, segments: [text(block), ...own] }
  }
}

const text = (content: string): PromptSegment => ({ kind: 'text', content })

function withoutMiddle(summary: string): string {
  if (summary.length <= INLINE_MAX_CHARS) return summary
  // The notice has 33 characters, which leaves 49,967, or 24,983.5 per side. Rounding one side
  // down and the other up uses the limit exactly.
  const half = (INLINE_MAX_CHARS - OMISSION.length) / 2
  return summary.slice(0, Math.floor(half)) + OMISSION + summary.slice(-Math.ceil(half))
}
