import { expect, it } from 'vitest'
import * as z from 'zod'
import {
  describeAgentFailure,
  describeError,
  isPullBlockedByLocalChanges,
  translateErrorMessage,
} from './describeError.ts'
import { translateMessageKey } from './translateMessageKey.ts'

const failure = (message: string, code?: unknown) => Object.assign(new Error(message), { code })
const call = "Error invoking remote method 'git-push': Error: "
const details = '\0__XV_DETAILS__\0'

it.each<[string, unknown, string, Record<string, string>?]>([
  ['a wrapped network failure', `${call}fetch failed`, 'remote.server.unreachable'],
  ["a network failure in Safari's words", 'Load failed', 'remote.server.unreachable'],
  ['a network failure with a full stop', 'Failed to fetch.', 'remote.server.unreachable'],
  ['a refused connection anywhere', 'connect ECONNREFUSED 10.0.0.1:80', 'remote.server.unreachable'],
  ['an error code', failure('whatever', 'thread_transfer_mismatch'), 'thread.transferPackageInvalid'],
  ['a commit hook by its path', '.git/hooks/pre-commit: line 3', 'git.commit.hookFailed'],
  ['a hook without a name', 'The hook has failed', 'git.commit.hookFailed'],
  ['a managed hook', 'husky - pre-push hook exited', 'git.hook.failed', { hook: 'pre-push' }],
  [
    'a hook in the details',
    `Push failed${details}husky - pre-push hook`,
    'git.hook.failed',
    { hook: 'pre-push' },
  ],
  ['a merge conflict', 'CONFLICT (content): Merge conflict in a.ts', 'git.merge.conflicts'],
  [
    'changes in the way of a checkout',
    'error: Your local changes to the following files would be overwritten by checkout: a.ts',
    'git.switch.dirtyWorktree',
  ],
  [
    'changes in the way of a pull',
    'Command failed: git pull --rebase origin main\nYour local changes would be overwritten',
    'git.pull.localChanges',
    { branch: 'origin' },
  ],
  [
    'changes in the way of a merge',
    'Your local changes would be overwritten.\nPlease commit or stash them before you merge.',
    'git.pull.localChanges',
    { branch: 'remote' },
  ],
  [
    'a profile that others need',
    'Profile "a" needs account owner "b". Reassign its account before changing or removing the owner.',
    'profile.dependencyUnavailable',
    { profile: 'a', dependency: 'b' },
  ],
  [
    'a sign-in that failed',
    'Pi reported authentication success, but Quorvane could not verify it. Configure Pi directly, then try again.',
    'acp.authenticationUnverified',
    { agent: 'Pi' },
  ],
  [
    'a failed probe',
    'Quorvane Helper probe returned HTTP 502',
    'remote.helper.probeFailed',
    { status: '502' },
  ],
  [
    'an incompatible helper',
    'The remote host runs an incompatible Quorvane Helper (1.2). Update it.',
    'remote.helper.ownerIncompatible',
    { version: '1.2' },
  ],
  [
    'changes too large to move',
    'The changes are too large to move (2 GB). Commit or ignore large files first.',
    'thread.transferTooLarge',
    { size: '2 GB' },
  ],
])('explains %s', (_name, error, key, parameters) => {
  const summary = translateErrorMessage(error)
  expect(summary).toBe(translateMessageKey(key, parameters))
  expect(summary).not.toMatch(/[{}]/)
})

it.each<[string, unknown]>([
  ['a text that only begins like a known one', 'Failed to fetch the branch'],
  ['a known text in another case', 'econnrefused'],
  ['a code that every object inherits', failure('plain', 'toString')],
  ['a value that is no error', 42],
  [
    'a failure beside a hook that git left out',
    "hint: The '.git/hooks/pre-push' hook was ignored\nfatal: no",
  ],
])('shows %s unchanged', (_name, error) => {
  expect(translateErrorMessage(error)).toBe(error instanceof Error ? error.message : String(error))
})

it('shows only the first problem that a schema finds', () => {
  const schema = z.object({ name: z.string().max(3, 'Three letters at most.'), port: z.number() })
  expect(translateErrorMessage(schema.safeParse({ name: 'four' }).error)).toBe('Three letters at most.')
})

it('keeps the raw text below a translated summary', () => {
  const busy = translateMessageKey('remote.server.busy')
  expect(describeError(failure('Host is busy', 'host_busy'))).toEqual({
    summary: busy,
    details: 'Host is busy',
  })
  expect(describeError(failure(`Host is busy${details}queue: 9`, 'host_busy')).details).toBe('queue: 9')
  expect(describeError(failure(busy, 'host_busy')).details).toBe('')
  expect(describeError(`Push failed${details}line 1\nline 2`)).toEqual({
    summary: 'Push failed',
    details: 'line 1\nline 2',
  })
})

it('offers to stash only when local changes block a pull', () => {
  expect(isPullBlockedByLocalChanges(`${call}cannot pull with rebase: You have unstaged changes.`)).toBe(true)
  expect(isPullBlockedByLocalChanges(`No tracking branch${details}cannot pull: unstaged changes`)).toBe(false)
})

it.each([
  'getaddrinfo ENOTFOUND api.example.com',
  'PreToolUse hook exited with code 2',
  'fatal: not a git repository',
])("shows the agent's error %j unchanged", (message) => {
  expect(describeAgentFailure(message)).toEqual({ summary: message, details: '' })
})

it("doesn't report the host as unreachable when another program failed to connect", () => {
  const printed = 'Pre-flight checks failed.\nError: connect ECONNREFUSED 127.0.0.1:5432'
  expect(translateErrorMessage(printed)).toBe(printed)
  // An agent's own error may have the same text, for example while it writes a commit message. That doesn't
  // mean that the host is unreachable.
  expect(translateErrorMessage(failure('fetch failed', 'agent_failed'))).toBe('fetch failed')
})
