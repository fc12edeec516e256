import { expect, it } from 'vitest'
import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import { analyticsModelId, analyticsPermissionMode } from '../../../frame/telemetry/analyticsValues.ts'
import { promptAnalyticsProperties } from './promptAnalytics.ts'

const text = (content: string): PromptSegment => ({ kind: 'text', content })
const file: PromptSegment = { kind: 'file', path: 'secret.txt' }
const mcp: PromptSegment = { kind: 'mcp', id: 'm', name: 'm' }

it.each([
  ['a command', 'slash', '  /review', undefined, '1_50'],
  ['only a file', 'file', '', [text('  '), file], '1_50'],
  ['text and a file', 'mixed', '', [text('Read'), file], '1_50'],
  ['a file and an MCP server', 'mixed', '', [file, mcp], '0'],
  ['no content', 'empty', '', undefined, '0'],
])(
  'of a prompt with %s, reports only the kind "%s" and a range of lengths',
  (_case, kind, prompt, segments, bucket) => {
    const properties = { prompt_kind: kind, prompt_length_bucket: bucket }
    expect(promptAnalyticsProperties(prompt, segments)).toEqual(properties)
  },
)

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
