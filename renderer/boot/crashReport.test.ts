/*
 * Feeds thrown values through buildCrashReport, and in some tests on through formatCrashReport.
 * The checks cover what is removed from URLs, headers and JSON, the message derived from each sort
 * of thrown value, and the lines that the host's facts add. Page and host are stubbed globals.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { buildCrashReport, formatCrashReport } from './crashReport.ts'

afterEach(() => vi.unstubAllGlobals())

const page = {
  origin: 'https://host:4780',
  pathname: '/thread/1',
  search: '?surface=x',
  hash: '#token=s3cret',
}

it('a crash report contains no tokens and no query strings', () => {
  vi.stubGlobal('location', page)
  const error = new Error('GET https://host:4780/ws?ticket=s3cret failed')
  // All but the plain b.js frame carry the same marker in another shape: a fragment, a query
  // before a line and column, a header and a JSON field. One check for its absence covers them
  // all.
  error.stack = [
    'Error: GET https://host:4780/#token=s3cret',
    '    at load (https://host:4780/assets/a.js?v=s3cret:12:5)',
    '    at https://host:4780/assets/b.js:3:4',
    'Authorization: Bearer s3cret',
    '{"access_token":"s3cret","depth":2}',
  ].join('\n')
  const text = formatCrashReport(
    buildCrashReport('uncaught', error, {
      source: 'https://host:4780/?pair=s3cret:1:2',
      componentStack: '  \n',
    }),
  )
  expect(text).not.toContain('s3cret')
  expect(text).toContain('URL: https://host:4780/thread/1\n')
  expect(text).toContain('at load (https://host:4780/assets/a.js:12:5)')
  expect(text).toContain('at https://host:4780/assets/b.js:3:4')
  expect(text).toContain('Source: https://host:4780/:1:2')
  expect(text).toContain('"depth":2')
  expect(text).not.toContain('Component stack')
})

it.each([
  ['a thrown string', 'oops', 'oops'],
  ['a thrown undefined', undefined, 'undefined'],
  ['a thrown object', { status: 503 }, '{\n  "status": 503\n}'],
  ['an error without a message', new TypeError(), 'TypeError'],
])('the crash report of %s has the message $2', (_name, thrown, message) => {
  expect(buildCrashReport('unhandled-rejection', thrown).message).toBe(message)
})

it('includes the version and platform that the host reports', () => {
  // The empty shellVersion must yield no line, so the platform directly follows the app version,
  // while a false isDev still prints as "no".
  vi.stubGlobal('quorvane', { appVersion: '1.2.0', platform: 'linux', shellVersion: '', isDev: false })
  const text = formatCrashReport(buildCrashReport('bootstrap', 'x'))
  expect(text).toContain('App version: 1.2.0\nPlatform: linux\nDev build: no')
})
