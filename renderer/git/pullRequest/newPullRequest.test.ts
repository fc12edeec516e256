import { expect, it } from 'vitest'
import { targetOfNewPullRequest } from './newPullRequest.ts'

const targetOf = (sourceBranch: string, branches: string[]) => {
  const status = { hasRemote: true, headSha: 'a' }
  return targetOfNewPullRequest({ status, branch: 'fix', sourceBranch, branches, held: null })
}

it.each([
  ['release/main', ['main', 'release/main', 'fix'], 'release/main'],
  ['origin/main', ['main', 'fix'], 'main'],
])('a pull request for a branch created from %s (branches: %j) targets %s', (source, branches, target) => {
  expect(targetOf(source, branches)).toBe(target)
})

it('a pull request for a branch that was created from its own remote branch has no target', () => {
  expect(targetOf('fix', ['main', 'fix'])).toBeUndefined()
})
