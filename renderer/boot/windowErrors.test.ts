/*
 * Checks the functions that sort window errors into harmless noise, console input, extension
 * errors and real failures. They get plain objects and handwritten stacks, so no error is really
 * thrown at the window.
 */
import { expect, it, vi } from 'vitest'
import {
  errorSource,
  isAbortedViewTransition,
  isBenignError,
  isConsoleError,
  isFromExtension,
} from './windowErrors.ts'

/**
 * Supplies empty defaults, so each case names only the fields that matter to it.
 */
const event = (fields: object) =>
  ({ message: '', filename: '', lineno: 0, colno: 0, error: null, ...fields }) as unknown as ErrorEvent

it('distinguishes harmless browser errors from failures', () => {
  const noise = 'ResizeObserver loop limit exceeded'
  expect(isBenignError(event({ message: 'Script error.' }))).toBe(true)
  // The same text counts as a failure once a file is known.
  expect(isBenignError(event({ message: 'Script error.', filename: 'a.js' }))).toBe(false)
  expect(isBenignError(event({ message: `Uncaught ${noise}`, error: new Error(noise) }))).toBe(true)
  expect(isBenignError(event({ message: 'x is not a function' }))).toBe(false)

  expect(isAbortedViewTransition(new DOMException('Transition was skipped', 'AbortError'))).toBe(true)
  // The name `AbortError` isn't enough; the message has to be about a transition.
  expect(isAbortedViewTransition(new DOMException('The user aborted', 'AbortError'))).toBe(false)
  expect(isAbortedViewTransition(null)).toBe(false)
})

it('recognizes errors from code in the developer console', () => {
  vi.stubGlobal('location', { href: 'https://host/' })
  const withStack = (stack: string) => event({ error: Object.assign(new Error('x'), { stack }) })
  expect(isConsoleError(withStack('Error: x\n    at <anonymous>:1:7'))).toBe(true)
  // One frame from a file is enough to make it an error of the app, and a stack without frames
  // proves nothing.
  expect(isConsoleError(withStack('Error: x\n    at <anonymous>:1:7\n    at run (a.js:1:1)'))).toBe(false)
  expect(isConsoleError(withStack('Error: x'))).toBe(false)
  vi.unstubAllGlobals()
})

it('names the file of an error, and also its line and column if they are known', () => {
  expect(errorSource(event({ lineno: 3 }))).toBeUndefined()
  // A column without a line is left out.
  expect(errorSource(event({ filename: 'a.js', colno: 4 }))).toBe('a.js')
  expect(errorSource(event({ filename: 'a.js', lineno: 3, colno: 4 }))).toBe('a.js:3:4')
})

// The innermost frame decides, even if the app's code called or was called by the extension.
// Safari writes frames as `name@address`, without `at`.
it.each([
  ['a file of an extension', 'chrome-extension://abc/content.js', 'Error: x'],
  [
    'an extension that calls our code',
    '',
    'Error: x\n    at moz-extension://abc/a.js:1:1\n    at https://host/a.js',
  ],
  ['an extension in Safari', '', 'post@safari-web-extension://abc/a.js:1:1'],
])('blames a browser extension for an error in %s', (_name, filename, stack) => {
  expect(isFromExtension(Object.assign(new Error('x'), { stack }), filename)).toBe(true)
})

// The reverse: an extension further down the stack isn't to blame.
it.each([
  [
    'our code, called by an extension',
    '',
    'Error: x\n    at https://host/a.js:1:1\n    at chrome-extension://abc/b.js',
  ],
  ['our own file', 'https://host/a.js', 'Error: x'],
])("doesn't blame a browser extension for an error in %s", (_name, filename, stack) => {
  expect(isFromExtension(Object.assign(new Error('x'), { stack }), filename)).toBe(false)
})
