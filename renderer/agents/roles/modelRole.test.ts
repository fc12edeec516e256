import { expect, it } from 'vitest'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import { PRACTICE_AGENT_KIND } from '../../contracts/records/agents/practiceAgentKind.ts'
import { commitGenCandidates } from '../../git/agents/commitGen.ts'
import type { UtilityTaskSelectionEdit } from '../utilityTaskSelection.ts'
import { applyModelRoleChange, firstChoice, type ModelRoleChoice } from './modelRole.ts'

const owner = { agentKind: 'devin', presentationMode: 'gui' } as const
const selectionBinding = {
  version: 1,
  kind: 'family-member',
  owner,
  model: 'big',
  inertValues: { fast: false },
} as const
const plain = { model: 'big', effort: 'high', fast: false, thinking: true }
const current = {
  provider: 'devin',
  model: 'old',
  effort: '',
  fast: true,
  selection: { ...plain, selectionBinding },
}

it.each<[string, Partial<ModelRoleChoice>, UtilityTaskSelectionEdit, object | undefined]>([
  ['nothing for a pick that changes nothing', {}, { kind: 'family-noop' }, undefined],
  ['no binding for the same pick at another agent', { provider: 'codex' }, { kind: 'family-noop' }, plain],
  ['no binding in another presentation', {}, { kind: 'presentation' }, plain],
  [
    'an empty selection after a reset',
    { provider: 'auto' },
    { kind: 'reset' },
    { model: '', effort: '', fast: false },
  ],
  [
    'the binding beside another effort',
    { effort: 'low' },
    { kind: 'carrier', axes: ['effort'] },
    { ...plain, effort: 'low', selectionBinding },
  ],
  [
    'no value that a patch takes away',
    {},
    { kind: 'carrier', axes: ['thinking'], patch: {} },
    { model: 'big', effort: 'high', fast: false, selectionBinding },
  ],
  [
    'of a patch only what a selection holds',
    { model: 'small' },
    { kind: 'model', patch: { effort: 'low', workflows: true } },
    { ...plain, model: 'small', effort: 'low' },
  ],
])('stores %s', (_name, change, edit, stored) => {
  expect(applyModelRoleChange(current, { ...current, ...change }, edit, 'gui')).toStrictEqual(stored)
})

it.each([
  ['the one that did it until now', ['codex', 'claude', 'gemini'], 'claude'],
  ['one that is signed in', ['codex', PRACTICE_AGENT_KIND], PRACTICE_AGENT_KIND],
  ['any, if nobody is signed in', ['codex'], 'codex'],
])('preselects an agent for a custom choice: %s', (_name, kinds, chosen) => {
  const capabilities = { models: [{ id: 'm', label: 'm' }], supportsOneShot: true }
  const statuses = kinds.map(
    (kind) =>
      ({
        kind,
        label: kind,
        installed: true,
        authState: kind === 'codex' ? 'missing' : 'authenticated',
        capabilities,
      }) as unknown as AgentStatus,
  )
  expect(firstChoice(statuses, statuses, commitGenCandidates)?.kind).toBe(chosen)
})
