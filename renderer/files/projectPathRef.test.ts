/*
 * Checks how text is read as a reference to a file or folder, mostly with src and docs as the
 * known names at the project's root. The first tests pass single candidates to
 * matchProjectPathRef, and the last one searches running text with the pattern.
 */
import { expect, it } from 'vitest'
import { matchProjectPathRef, PROJECT_PATH_REF_PATTERN } from '../timeline/projectPathRef.ts'

const roots = new Set(['src', 'docs'])

it.each([
  ['src/app.json:12-20', { kind: 'file', path: 'src/app.json', line: 12, endLine: 20 }],
  ['src/app.json:20-12', { kind: 'file', path: 'src/app.json', line: 20 }],
  ['src/app.json:12:5', { kind: 'file', path: 'src/app.json', line: 12 }],
  ['src/app.json#L12C5-L20', { kind: 'file', path: 'src/app.json', line: 12, endLine: 20 }],
  ['src/app.ts(12,5)', { kind: 'file', path: 'src/app.ts', line: 12 }],
  ['src/app.json:0', { kind: 'file', path: 'src/app.json' }],
  ['README.md', { kind: 'file', path: 'README.md' }],
  ['src/config/.env', { kind: 'file', path: 'src/config/.env' }],
  ['/tmp/report.pdf', { kind: 'file', path: '/tmp/report.pdf' }],
  ['docs/', { kind: 'folder', path: 'docs' }],
  ['src/config', { kind: 'folder', path: 'src/config' }],
])('in a project with the folders src and docs, reads %s as the path reference %j', (text, reference) => {
  expect(matchProjectPathRef(text, roots)).toEqual(reference)
})

// An abbreviated path is refused even under src, because its real location is unknown.
it.each(['lib/util.json', '/etc/hosts', '.env', 'src/…/app.json', 'src/.../app.json'])(
  "in a project with the folders src and docs, doesn't take %s for a path reference",
  (text) => expect(matchProjectPathRef(text, roots)).toBeUndefined(),
)

it("recognizes paths of files but not of folders while the project's folders are unknown", () => {
  expect(matchProjectPathRef('lib/util.json')?.kind).toBe('file')
  expect(matchProjectPathRef('and/or')).toBeUndefined()
})

it('finds paths in prose, but no web addresses or version numbers', () => {
  const text = 'See src/a.ts:3-4, docs/guide/ and …/b.ts (v 1.2.3, https://example.com/c.ts, docs/).'
  // The lone docs/ isn't found because the pattern needs a name after the separator.
  expect(text.match(new RegExp(PROJECT_PATH_REF_PATTERN, 'gu'))).toEqual([
    'src/a.ts:3-4',
    'docs/guide',
    '…/b.ts',
  ])
})
