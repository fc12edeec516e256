import { expect, it } from 'vitest'
import { targetOfNewPullRequest } from './newPullRequest.ts'

it.each([
  ['release/main', ['main', 'release/main', 'fix'], 'release/main'],
  ['origin/main', ['main', 'fix'], 'main'],
  ['fix', ['main', 'fix'], undefined],
])(
  'a pull request for a branch created from %s (branches: %j) targets %s',
  (sourceBranch, branches, target) => {
    const status = { hasRemote: true, headSha: 'a' }
    expect(targetOfNewPullRequest({ status, branch: 'fix', sourceBranch, branches, held: null })).toBe(target)
  },
)
