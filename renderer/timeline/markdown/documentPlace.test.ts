/*
 * Checks which project file a link in a Markdown document leads to, and which line an address
 * names.
 */
import { expect, it } from 'vitest'
import { lineOfAddress, resolveFromDocument } from './documentPlace.ts'

// The `%` in `100%.md` starts no valid escape, so the name stays as written.
it.each([
  ['README.md', 'public/copy%20(1).png?raw=true#top', 'public/copy (1).png'],
  ['docs/guide/index.md', '../%C3%9Cberblick.md', 'docs/Überblick.md'],
  ['docs/index.md', '/src/[id].tsx', 'src/[id].tsx'],
  ['docs/index.md', './100%.md', 'docs/100%.md'],
  ['/home/me/notes/index.md', '../plans/next.md', '/home/me/plans/next.md'],
])('in the document %s, the link %s leads to %s', (document, address, path) => {
  expect(resolveFromDocument(document, address)).toBe(path)
})

// `../../secret` climbs one folder more than `docs/index.md` has, and `#part` has no path before
// its fragment.
it.each(['../../secret', 'https://example.com/a.png', '//example.com/a.png', '#part'])(
  'in the document docs/index.md, the link %s leads to no other file of the project',
  (address) => expect(resolveFromDocument('docs/index.md', address)).toBeUndefined(),
)

// `#L10n` names no line, because a letter other than `C` follows the digits.
it.each([
  ['src/cart.ts#L12', 'line 12', 12],
  ['src/cart.ts#L12-L20', 'line 12', 12],
  ['guide.md#L10n', 'no line', undefined],
  ['src/cart.ts', 'no line', undefined],
])('the address %s points to %s', (address, _place, line) => expect(lineOfAddress(address)).toBe(line))
