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
  ['nothing if the selection stays the same', {}, { kind: 'family-noop' }, undefined],
  [
    'no binding to a model family if only the agent changes',
    { provider: 'codex' },
    { kind: 'family-noop' },
    plain,
  ],
  ['no binding to a model family if the presentation mode changes', {}, { kind: 'presentation' }, plain],
  [
    'an empty selection after a reset',
    { provider: 'auto' },
    { kind: 'reset' },
    { model: '', effort: '', fast: false },
  ],
  [
    'the binding to a model family if only the effort changes',
    { effort: 'low' },
    { kind: 'carrier', axes: ['effort'] },
    { ...plain, effort: 'low', selectionBinding },
  ],
  [
    'no value for thinking after that was removed',
    {},
    { kind: 'carrier', axes: ['thinking'], patch: {} },
    { model: 'big', effort: 'high', fast: false, selectionBinding },
  ],
  [
    'only the fields that belong to a selection',
    { model: 'small' },
    { kind: 'model', patch: { effort: 'low', workflows: true } },
    { ...plain, model: 'small', effort: 'low' },
  ],
])('an edit of a model role stores %s', (_name, change, edit, stored) => {
  expect(applyModelRoleChange(current, { ...current, ...change }, edit, 'gui')).toStrictEqual(stored)
})

it.each([
  ['the agent that was used until now', ['codex', 'claude', 'gemini'], 'claude'],
  ['an agent that is signed in', ['codex', PRACTICE_AGENT_KIND], PRACTICE_AGENT_KIND],
  ['any agent, if none is signed in', ['codex'], 'codex'],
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
