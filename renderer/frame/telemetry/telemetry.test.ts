/*
 * Checks what crash reporting reveals about an error. The tests cover the redaction of single
 * texts, the tags that classifyErrorCause derives from an error, the component names read from a
 * stack, and finally filterCrashEvent, which applies the redaction to a whole event. Inputs are
 * often malformed on purpose, and expected results are written out in full, so an extra tag or
 * field makes a test fail.
 */
import type { ErrorEvent } from '@sentry/browser'
import { expect, it } from 'vitest'
import { classifyErrorCause } from './classifyErrorCause.ts'
import { componentNamesFromStack } from './componentNamesFromStack.ts'
import { filterCrashEvent } from './filterCrashEvent.ts'
import { redactDiagnosticText } from './redactDiagnosticText.ts'

// Some rows depend on the order of the patterns. The URL goes first and takes its token along. In
// the authorization row, the token is replaced first, and then ": Bearer" becomes "=[redacted]",
// hence the two markers.
it.each([
  ['git said: Command failed: git push https://x', 'Command failed: [redacted]'],
  ['first\r\nsecond', 'first'],
  ['GET https://me:pw@host/a?token=1 failed', 'GET [url] failed'],
  ["open '/home/ann/app/a.ts'", "open '[path]'"],
  ['at file:///Users/ann/a.ts:3', 'at [path]'],
  ['C:\\Users\\ann\\a.ts is missing', '[path] is missing'],
  ['Authorization: Bearer abc.def', 'Authorization=[redacted] [redacted]'],
  ['password: hunter2 and api-key=9', 'password=[redacted] and api-key=[redacted]'],
  ['ask ann@example.org', 'ask [email]'],
])('redacts %j to %j', (text, redacted) => {
  expect(redactDiagnosticText(text)).toBe(redacted)
})

/**
 * Assigns to a real Error, so that the classification sees an Error instance with the given name
 * and extra fields.
 */
const named = (name: string, rest: object = {}) => Object.assign(new Error('x'), { name }, rest)

// The rows also fix what takes precedence: an AbortError is "cancelled" even with the code ENOENT.
// Details may sit on the error itself or on its cause.
it.each<[string, unknown, Record<string, string>]>([
  [
    'a lost connection as "network"',
    named('Error', { cause: { code: 'ECONNRESET' } }),
    { code: 'ECONNRESET', reason: 'network' },
  ],
  [
    'a failed command as "subprocess-exit"',
    named('Error', { cmd: 'git', code: 128 }),
    { exit_code: '128', reason: 'subprocess-exit' },
  ],
  [
    'an HTTP error as "http"',
    named('Error', { cause: { status: 503 } }),
    { http_status: '503', reason: 'http' },
  ],
  [
    'a cancelled operation as "cancelled"',
    named('AbortError', { code: 'ENOENT' }),
    { type: 'abort-error', code: 'ENOENT', reason: 'cancelled' },
  ],
  ['a thrown string as "unknown"', 'oops', { type: 'non-error', reason: 'unknown' }],
])('classifies the cause of an error: %s', (_name, error, expected) => {
  const tags = classifyErrorCause(error)
  // Strips "quorvane." and a following "cause_" from the names, to keep the rows short. The type
  // defaults to "error", which a row can override.
  const short = Object.fromEntries(
    Object.entries(tags).map(([name, value]) => [name.replace(/^quorvane\.(cause_)?/, ''), value]),
  )
  expect(short).toEqual({ type: 'error', ...expected })
})

it('ignores invalid details that an error contains about its cause', () => {
  // "+1" is no valid exit code and "path" is no known tag, so both are ignored. The valid reason
  // remains as the only tag: not even the type of the TypeError is added.
  const diagnosticCause = {
    'quorvane.cause_reason': 'integrity',
    'quorvane.exit_code': '+1',
    path: '/home/ann',
  }
  expect(classifyErrorCause(named('TypeError', { diagnosticCause }))).toEqual({
    'quorvane.cause_reason': 'integrity',
  })
})

it('classifies an error whose causes form a circle', () => {
  const error = named('Error')
  // The error is the cause of its own cause. The test ends only if the search stops at some point,
  // and it must still find the signal one level down.
  error.cause = { cause: error, signal: 'SIGKILL' }
  expect(classifyErrorCause(error)['quorvane.cause_reason']).toBe('signal')
})

it('reads at most 32 component names from a stack', () => {
  // "9bad" starts with a digit and "a/b" contains a slash, so neither is a name. They don't count
  // towards the limit: ThreadRow and 31 of the 40 boxes make 32.
  const stack = `    at ThreadRow (http://x/a.js:1)\n    at 9bad\n    at a/b\n${'    at Box\n'.repeat(40)}`
  expect(componentNamesFromStack(stack)).toEqual(['ThreadRow', ...Array.from({ length: 31 }, () => 'Box')])
})

it('sends only allowed parts of a crash event, and redacts them', () => {
  // Mixes parts to keep with parts to drop. One bad fingerprint part removes the whole
  // fingerprint, "Push Now" is no token, the click is no transition, and "trace" is no admitted
  // context. "description" goes because it contains "ip".
  const event = {
    type: undefined,
    message: 'token=abc',
    server_name: 'anns-laptop',
    user: { email: 'ann@example.org' },
    request: { url: 'https://host/#token' },
    breadcrumbs: [{ category: 'ui.click', type: 'info', message: 'secret' }],
    fingerprint: ['git.push', 'Has Space'],
    tags: { 'quorvane.operation': 'Push Now', 'quorvane.platform': 'linux', project: 'x' },
    contexts: {
      quorvane: {
        appVersion: '1',
        description: 'x',
        nested: { project_path: '/x', depth: 2 },
        list: ['/home/a/b'],
      },
      trace: { trace_id: '1' },
    },
    exception: {
      values: [
        {
          type: 'Error',
          value: 'at /home/ann/x',
          module: 'secret',
          mechanism: { type: 'generic', handled: false, data: { a: 1 } },
          stacktrace: { frames: [{ filename: '/home/ann/app/index.js', lineno: 3, vars: { a: 1 } }] },
        },
      ],
    },
  } as unknown as ErrorEvent
  // toEqual treats a key with the value undefined like a missing one, so this doesn't check that
  // removed keys are really deleted.
  expect(filterCrashEvent(event)).toEqual({
    message: 'token=[redacted]',
    tags: { 'quorvane.platform': 'linux' },
    contexts: { quorvane: { appVersion: '1', nested: { depth: 2 }, list: ['[path]'] } },
    exception: {
      values: [
        {
          type: 'Error',
          value: 'at [path]',
          mechanism: { type: 'generic', handled: false },
          stacktrace: { frames: [{ filename: '[app-file]/index.js', lineno: 3 }] },
        },
      ],
    },
  })
})

it("reports no crash when the file editor can't find a file", () => {
  const missing = {
    type: 'Error',
    value: 'File not found: a.ts',
    mechanism: { type: 'generic', handled: true },
  }
  const event = { tags: { 'quorvane.feature_area': 'file-editor' }, exception: { values: [missing] } }
  expect(filterCrashEvent(event as unknown as ErrorEvent)).toBeNull()
  // The same exception without the file editor's tag must be reported, so the message alone
  // doesn't make it noise.
  expect(filterCrashEvent({ ...event, tags: {} } as unknown as ErrorEvent)).not.toBeNull()
})
