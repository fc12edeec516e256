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
  ['no change', {}, {}],
  ['a value that equals the default', { titleGenModel: '' }, {}],
  [
    'a changed model, with its agent',
    { commitGenModel: 'large' },
    { commitGenProvider: 'claude', commitGenModel: 'large' },
  ],
  ['a change for only one environment', { wslTitleGenProvider: 'codex' }, { wslTitleGenProvider: 'codex' }],
  [
    'a change of how conflicts are shown',
    { conflictResolverPresentationMode: 'terminal' },
    { conflictResolverPresentationMode: 'terminal' },
  ],
] as const)('builds the patch of the AI role settings for %s', (_name, edits, patch) => {
  expect(aiRoleSettingsPatch(loaded, { ...loaded, ...edits })).toEqual(patch)
})
