/*
 * Checks that the patch is built from the differences between loaded and edited settings, and that
 * a changed role brings its unchanged values along.
 */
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
  ['is empty without a change', {}, {}],
  ['is empty if a value equals the default', { titleGenModel: '' }, {}],
  [
    'contains a changed model with its agent',
    { commitGenModel: 'large' },
    { commitGenProvider: 'claude', commitGenModel: 'large' },
  ],
  [
    'contains a change for only one environment',
    { wslTitleGenProvider: 'codex' },
    { wslTitleGenProvider: 'codex' },
  ],
  [
    'contains a change of how conflicts are shown',
    { conflictResolverPresentationMode: 'terminal' },
    { conflictResolverPresentationMode: 'terminal' },
  ],
] as const)('the patch of the AI role settings %s', (_name, edits, patch) => {
  // Each case spreads its edits over `loaded`, so a key that it doesn't name is unchanged.
  // `commitGenProvider` is still expected in one patch, because its model changed.
  expect(aiRoleSettingsPatch(loaded, { ...loaded, ...edits })).toEqual(patch)
})
