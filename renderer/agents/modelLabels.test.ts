/*
 * Checks the exact texts that model ids, efforts and whole selections are shown as.
 */
import { expect, it } from 'vitest'
import { effortLabel, formatModelSelectionLabel, modelDisplayName } from './modelLabels.ts'
import { testAgent, testCapabilities } from './testAgent.ts'

// The row with a label shows that a Gemini id takes precedence over it. In the last row the
// bracketed option is dropped and the single letter stays in lower case.
it.each([
  ['claude-sonnet-4-5-20250929', undefined, 'Sonnet 4.5 (20250929)'],
  ['claude-opus-4-20250514', undefined, 'Opus 4 (20250514)'],
  ['gpt-5.1-codex-max', undefined, 'Codex 5.1 Max'],
  ['gpt-5-codex', undefined, 'Codex 5'],
  ['gpt-5-mini', undefined, 'GPT-5 Mini'],
  ['gemini-2.5-pro', 'Other', 'Gemini 2.5 Pro'],
  ['ab_cd/e[fast=true]', undefined, 'Ab Cd e'],
])('shows the model %s as $2', (id, label, name) => expect(modelDisplayName(id, label)).toBe(name))

it('names efforts regardless of their spelling, including unknown ones', () => {
  expect(['Extra-High', 'xHigh', 'ultracode'].map(effortLabel)).toEqual([
    'Extra high',
    'Extra high',
    'Ultracode',
  ])
})

it('shows a fast variant as its standard model in fast mode', () => {
  const grok = testAgent('grok', testCapabilities(['g1', 'g1-build-fast']))
  expect(formatModelSelectionLabel(grok, { model: 'g1-build-fast', effort: 'low' })).toBe('G1 · Low · Fast')
  // Without an agent there are no labels to look up, so the id itself is shown.
  expect(formatModelSelectionLabel(undefined, { model: 'raw' })).toBe('raw')
})
