/*
 * Checks how `reconcileDraft` merges two windows' changes, with each draft written as a short
 * string. `draft` turns such a string into a record, and `describeDraft` turns the merged record
 * back, so a table row reads as seen, stored, written and expected result. A separate test covers
 * the case that throws.
 */
import { expect, it } from 'vitest'
import type { ComposerDraftRecord } from './draftRecord.ts'
import { DraftConflictError, reconcileDraft } from './reconcileDraft.ts'

/** "hi@2 gpt" stands for the text "hi" in revision 2 with a selected model; "-" for no draft. */
function draft(text: string): ComposerDraftRecord | null {
  if (text === '-') return null
  const [, content = '', revision, model] = /^(.*)@(\d+)(?: (.+))?$/.exec(text) ?? []
  return {
    formatVersion: 2,
    draftId: 'd',
    revision: Number(revision),
    content: { segments: content ? [{ kind: 'text', content }] : [], attachments: [] },
    ...(model && { selection: { agentKind: 'codex', model } }),
  }
}

function describeDraft(record: ComposerDraftRecord | null): string {
  if (!record) return '-'
  const [segment] = record.content.segments
  // Shows the id only if it isn't the usual "d", so "new:" in a result proves that the merge asked
  // for a fresh id.
  const id = record.draftId === 'd' ? '' : `${record.draftId}:`
  const model = record.selection ? ` ${record.selection.model}` : ''
  return `${id}${segment?.kind === 'text' ? segment.content : ''}@${record.revision}${model}`
}

// For example, 'hi@1', 'hi@4 a', 'hi@2 b' keeps the text, takes model b, and gets revision max(2,
// 4 + 1) = 5.
it.each([
  // what the merge does                                            seen      stored    written   result
  ['keeps the model chosen here when the text was sent elsewhere', 'hi@1', '-', 'hi@2 m', 'new:@2 m'],
  ['keeps the text typed here when the draft was sent elsewhere', 'hi@1', '-', 'hi you@2', 'new:hi you@2'],
  ['removes a draft that was sent elsewhere and cleared here', 'hi@1', '-', '-', '-'],
  ['combines a model chosen elsewhere with text typed here', 'hi@1', 'hi@2 m', 'hi you@2', 'hi you@3 m'],
  ['keeps a model chosen elsewhere when the text was cleared here', 'hi@1', 'hi@2 m', '-', '@3 m'],
  ['prefers the model chosen here to the one chosen elsewhere', 'hi@1', 'hi@4 a', 'hi@2 b', 'hi@5 b'],
  ['combines text typed elsewhere with a model chosen here', 'hi@1', 'hi you@2', 'hi@2 m', 'hi you@3 m'],
  ['keeps text typed elsewhere when the draft was cleared here', 'hi@1', 'hi you@2', '-', 'hi you@2'],
  [
    'keeps text typed here when the draft was cleared elsewhere',
    'hi@1 m',
    '@2 m',
    'hi you@2 m',
    'hi you@3 m',
  ],
  ['keeps the text if it is the same in both', '-', 'hi@1', 'hi@1', 'hi@1'],
])('merging the drafts of two windows %s', (_name, seen, stored, written, expected) => {
  const result = reconcileDraft(draft(seen), draft(stored), draft(written), () => 'new')
  expect(describeDraft(result)).toBe(expected)
})

it('reports a conflict if two windows wrote different texts', () => {
  // Both texts differ from "hi" and from each other. The equal revisions play no part in the
  // conflict.
  expect(() => reconcileDraft(draft('hi@1'), draft('hi A@2'), draft('hi B@2'), () => 'new')).toThrow(
    DraftConflictError,
  )
})
