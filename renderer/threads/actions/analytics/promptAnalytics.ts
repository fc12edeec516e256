import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import { sizeBucket } from '../../../frame/telemetry/analyticsValues.ts'

export type PromptSource = 'initial' | 'follow_up' | 'pending_steer' | 'command_palette' | 'remote'

/** Reports only the kind of a prompt and its rough length, never its text. */
export function promptAnalyticsProperties(
  prompt: string,
  segments?: readonly PromptSegment[],
  source?: PromptSource,
): { prompt_kind: string; prompt_length_bucket: string } {
  const text = segments
    ? segments.map((segment) => (segment.kind === 'text' ? segment.content : '')).join('')
    : prompt
  const kinds = new Set(segments?.map(({ kind }) => kind))
  kinds.delete('text')
  return {
    prompt_kind: source === 'command_palette' ? 'command' : promptKind(text, [...kinds]),
    prompt_length_bucket: sizeBucket(text.length),
  }
}

function promptKind(text: string, kinds: readonly string[]): string {
  if (text.trimStart().startsWith('/')) return 'slash'
  if (kinds.length > 1 || (kinds.length === 1 && text.trim() !== '')) return 'mixed'
  return kinds[0] ?? (text === '' ? 'empty' : 'text')
}
