import { expect, it } from 'vitest'
import { aiRoleSettingsPatch } from './aiRoleSettingsPatch.ts'

const loaded = {
  titleGenProvider: 'auto',
  commitGenProvider: 'claude',
  commitGenModel: 'small',
  conflictResolverPresentationMode: 'gui',
  wslTitleGenProvider: 'auto',
} as const

it.each([
  ['nothing', {}, {}],
  ['a value that only says the default', { titleGenModel: '' }, {}],
  ['a role, whole', { commitGenModel: 'large' }, { commitGenProvider: 'claude', commitGenModel: 'large' }],
  [
    'only the environment that was changed',
    { wslTitleGenProvider: 'codex' },
    { wslTitleGenProvider: 'codex' },
  ],
  [
    'how conflicts are shown',
    { conflictResolverPresentationMode: 'terminal' },
    { conflictResolverPresentationMode: 'terminal' },
  ],
] as const)('builds the patch of the AI role settings for %s', (_name, edits, patch) => {
  expect(aiRoleSettingsPatch(loaded, { ...loaded, ...edits })).toEqual(patch)
})
