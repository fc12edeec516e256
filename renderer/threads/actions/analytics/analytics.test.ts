import { expect, it } from 'vitest'
import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import { analyticsModelId, analyticsPermissionMode } from '../../../frame/telemetry/analyticsValues.ts'
import { promptAnalyticsProperties } from './promptAnalytics.ts'

const text = (content: string): PromptSegment => ({ kind: 'text', content })
const file: PromptSegment = { kind: 'file', path: 'secret.txt' }
const mcp: PromptSegment = { kind: 'mcp', id: 'm', name: 'm' }

it.each([
  ['  /review', undefined, 'slash', '1_50'],
  ['', [text('  '), file], 'file', '1_50'],
  ['', [text('Read'), file], 'mixed', '1_50'],
  ['', [file, mcp], 'mixed', '0'],
  ['', undefined, 'empty', '0'],
])('reports a prompt with the text %j and the segments %j only as "%s"', (prompt, segments, kind, bucket) => {
  const properties = { prompt_kind: kind, prompt_length_bucket: bucket }
  expect(promptAnalyticsProperties(prompt, segments)).toEqual(properties)
})

it.each([
  ['claude-sonnet-4-5-20250929', 'claude-sonnet-4-5-20250929'],
  ['openai/gpt-5.1-codex-max[effort=high]', 'openai/gpt-5.1-codex-max'],
  ['gpt-5-acme-internal', 'other'],
  ['acme/gpt-5', 'other'],
  [' Auto ', 'default'],
])('reports the model %s as "%s"', (model, told) => {
  expect(analyticsModelId(model)).toBe(told)
  expect(analyticsModelId(told)).toBe(told === 'default' ? 'default' : told)
})

it('recognises full access by the names that different agents use for it', () => {
  expect(['YOLO', 'Full access', 'my own'].map(analyticsPermissionMode)).toEqual([
    'full_access',
    'full_access',
    'other',
  ])
})
