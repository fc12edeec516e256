/*
 * Checks the round trip of a stored Devin configuration through the form and back, and the faults
 * that the cloud part of the form reports. The save cases read a configuration into a form, change
 * some fields and build the result, so reading and building are tested together. The last test
 * compares whole configurations by content.
 */
import { expect, it } from 'vitest'
import {
  buildDevinProfileConfig,
  devinFormFromConfig,
  isSameDevinConfig,
  validateDevinCloudForm,
} from './devinProfileForm.ts'

const auth = { kind: 'isolated-owner' }
/**
 * The cloud form of a configuration that sets nothing: both modes are `keep` and the platform is
 * undefined.
 */
const empty = devinFormFromConfig({}).cloud

it.each([
  [
    'without its agent type when it moves to the cloud',
    { format: 1, agentType: 'review', later: 1 },
    { runtimeTarget: 'cloud' },
    { runtimeTarget: 'cloud', later: 1 },
  ],
  [
    'with its cloud settings when it leaves the cloud',
    { runtimeTarget: 'cloud', cloudDefaults: { persona: '' } },
    { runtimeTarget: '' },
    { cloudDefaults: { persona: '' } },
  ],
  [
    'without invalid settings',
    {
      runtimeTarget: 'cloud',
      cloudDefaults: { repositories: [7], persona: '', platform: 'amiga', later: 1 },
    },
    {},
    { runtimeTarget: 'cloud', cloudDefaults: { repositories: [], persona: '', later: 1 } },
  ],
  [
    'without cleared cloud settings',
    { runtimeTarget: 'cloud', cloudDefaults: { repositories: ['a/b'] } },
    { cloud: empty },
    { runtimeTarget: 'cloud' },
  ],
])('saves a Devin profile %s', (_what, stored, change, built) => {
  const config = { auth, ...stored }
  // `toStrictEqual` tells a missing key from one set to undefined, so cleared fields have to be
  // really gone from the result.
  expect(buildDevinProfileConfig(config, { ...devinFormFromConfig(config), ...change })).toStrictEqual({
    format: 2,
    auth,
    ...built,
  })
})

// The overflow case joins 101 entries, `a/0` to `a/100`, one above the limit.
it.each([
  [
    'an invalid and a repeated repository',
    { repositoryMode: 'list', repositoriesText: 'a/b, a/b, c' },
    ['repository-entry', 'repository-duplicate'],
  ],
  [
    'too many repositories',
    { repositoryMode: 'list', repositoriesText: Array.from({ length: 101 }, (_, n) => `a/${n}`).join() },
    ['repository-overflow'],
  ],
  ['a custom persona without a name', { personaMode: 'custom', personaSlug: ' ' }, ['persona-empty']],
] as const)('reports %s in the cloud form of a Devin profile', (_case, change, faults) => {
  expect(validateDevinCloudForm({ ...empty, ...change })).toEqual(faults)
})

it('accepts an empty list of repositories in the cloud form of a Devin profile', () => {
  const form = { ...empty, repositoryMode: 'list', repositoriesText: ' , ' } as const
  expect(validateDevinCloudForm(form)).toEqual([])
})

it('notices that a host dropped a setting, but ignores the order of settings', () => {
  expect(isSameDevinConfig({ auth, x: 1, y: 2 }, { y: 2, x: 1, auth, format: 2 })).toBe(true)
  expect(isSameDevinConfig({ auth, orgId: 'o' }, { auth })).toBe(false)
  // `{}` has the same content as itself but isn't a valid configuration, and only valid ones count
  // as the same.
  expect(isSameDevinConfig({}, {})).toBe(false)
})
