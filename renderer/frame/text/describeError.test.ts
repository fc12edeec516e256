/*
 * Checks how raw error texts, error codes and thrown values become the summary and details that
 * the user sees. Most cases pass through `describeError`, which strips the call prefix, splits off
 * the details, and then tries the error code, a failed hook, the patterns and the known messages
 * in that order. Expected summaries come from `translateMessageKey`, so a reworded message doesn't
 * break them. Near misses are tested too, because a wrong translation would hide the real error.
 */
import { expect, it } from 'vitest'
import * as z from 'zod'
import {
  describeAgentFailure,
  describeError,
  isPullBlockedByLocalChanges,
  translateErrorMessage,
} from './describeError.ts'
import { translateMessageKey } from './translateMessageKey.ts'

/**
 * Without a second argument, `code` is undefined, which `describeError` treats like an error
 * without a code.
 */
const failure = (message: string, code?: unknown) => Object.assign(new Error(message), { code })
/**
 * Both the method part and the second "Error: " have to be stripped, or expressions that start
 * with `^` can't match the rest.
 */
const call = "Error invoking remote method 'git-push': Error: "
/**
 * Has to equal the separator in `describeError.ts`, which isn't exported. If they differ, the
 * whole text stays in the summary.
 */
const details = '\0__XV_DETAILS__\0'

// Each row has a name, the error, the expected message key and the values of its placeholders.
// Hooks are searched for in the details if there are any, so "Push failed" with husky output in
// its details gives the hook "pre-push".
it.each<[string, unknown, string, Record<string, string>?]>([
  ['a wrapped network failure', `${call}fetch failed`, 'remote.server.unreachable'],
  ['a network failure as Safari words it', 'Load failed', 'remote.server.unreachable'],
  ['a network failure with a full stop', 'Failed to fetch.', 'remote.server.unreachable'],
  ['a refused connection', 'connect ECONNREFUSED 10.0.0.1:80', 'remote.server.unreachable'],
  ['an error code', failure('whatever', 'thread_transfer_mismatch'), 'thread.transferPackageInvalid'],
  ['a failed commit hook, named by its path', '.git/hooks/pre-commit: line 3', 'git.commit.hookFailed'],
  ['a hook without a name', 'The hook has failed', 'git.commit.hookFailed'],
  ['a hook that Husky runs', 'husky - pre-push hook exited', 'git.hook.failed', { hook: 'pre-push' }],
  [
    'a hook that only the details name',
    `Push failed${details}husky - pre-push hook`,
    'git.hook.failed',
    { hook: 'pre-push' },
  ],
  ['a merge conflict', 'CONFLICT (content): Merge conflict in a.ts', 'git.merge.conflicts'],
  [
    'local changes that prevent a checkout',
    'error: Your local changes to the following files would be overwritten by checkout: a.ts',
    'git.switch.dirtyWorktree',
  ],
  [
    'local changes that prevent a pull',
    'Command failed: git pull --rebase origin main\nYour local changes would be overwritten',
    'git.pull.localChanges',
    { branch: 'origin' },
  ],
  [
    'local changes that prevent a merge',
    'Your local changes would be overwritten.\nPlease commit or stash them before you merge.',
    'git.pull.localChanges',
    { branch: 'remote' },
  ],
  [
    'a profile that another profile needs',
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
])('shows the text $2 for %s', (_name, error, key, parameters) => {
  const summary = translateErrorMessage(error)
  expect(summary).toBe(translateMessageKey(key, parameters))
  // If a row and the code both missed a placeholder, the comparison above would still pass, so
  // look for leftover braces as well.
  expect(summary).not.toMatch(/[{}]/)
})

// Each value comes close to a rule without meeting it. For example, the expression for "failed to
// fetch" has to match the whole text, so "Failed to fetch the branch" stays as it is.
it.each<[string, unknown]>([
  ['a text that only starts like a known error', 'Failed to fetch the branch'],
  ['a known error in lower case', 'econnrefused'],
  ['an error code that is also a property of every object', failure('plain', 'toString')],
  ['a value that is not an error', 42],
  [
    'an error after a hint about an ignored hook',
    "hint: The '.git/hooks/pre-push' hook was ignored\nfatal: no",
  ],
])("doesn't translate %s", (_name, error) => {
  expect(translateErrorMessage(error)).toBe(error instanceof Error ? error.message : String(error))
})

it('shows only the first problem that a schema finds', () => {
  // The value below breaks both rules: "four" has four letters, and `port` is missing. The issue
  // of `name` comes first.
  const schema = z.object({ name: z.string().max(3, 'Three letters at most.'), port: z.number() })
  expect(translateErrorMessage(schema.safeParse({ name: 'four' }).error)).toBe('Three letters at most.')
})

it("shows an error's original text below its translated summary", () => {
  const busy = translateMessageKey('remote.server.busy')
  expect(describeError(failure('Host is busy', 'host_busy'))).toEqual({
    summary: busy,
    details: 'Host is busy',
  })
  // Details sent by the host win over the original text, which is then dropped.
  expect(describeError(failure(`Host is busy${details}queue: 9`, 'host_busy')).details).toBe('queue: 9')
  // The original text equals the summary here, so repeating it as details would add nothing.
  expect(describeError(failure(busy, 'host_busy')).details).toBe('')
  expect(describeError(`Push failed${details}line 1\nline 2`)).toEqual({
    summary: 'Push failed',
    details: 'line 1\nline 2',
  })
})

it('offers to stash only when local changes block a pull', () => {
  expect(isPullBlockedByLocalChanges(`${call}cannot pull with rebase: You have unstaged changes.`)).toBe(true)
  // The words about the pull are in the details, and the check reads the part before the
  // separator.
  expect(isPullBlockedByLocalChanges(`No tracking branch${details}cannot pull: unstaged changes`)).toBe(false)
})

it.each([
  'getaddrinfo ENOTFOUND api.example.com',
  'PreToolUse hook exited with code 2',
  'fatal: not a git repository',
])("shows the agent's error %j unchanged", (message) => {
  // `describeError` would translate the first of these texts as an unreachable server, because it
  // contains ENOTFOUND.
  expect(describeAgentFailure(message)).toEqual({ summary: message, details: '' })
})

it("doesn't report the host as unreachable when another program failed to connect", () => {
  // The line break matters: the second line alone would match the pattern for unreachable servers.
  const printed = 'Pre-flight checks failed.\nError: connect ECONNREFUSED 127.0.0.1:5432'
  expect(translateErrorMessage(printed)).toBe(printed)
  // An agent's own error may have the same text, for example while it writes a commit message. That doesn't
  // mean that the host is unreachable.
  expect(translateErrorMessage(failure('fetch failed', 'agent_failed'))).toBe('fetch failed')
})
