import { expect, it } from 'vitest'
import { lineOfAddress, resolveFromDocument } from './documentPlace.ts'

it.each([
  ['README.md', 'public/copy%20(1).png?raw=true#top', 'public/copy (1).png'],
  ['docs/guide/index.md', '../%C3%9Cberblick.md', 'docs/Überblick.md'],
  ['docs/index.md', '/src/[id].tsx', 'src/[id].tsx'],
  ['docs/index.md', './100%.md', 'docs/100%.md'],
  ['docs/index.md', '../../secret', undefined],
  ['/home/me/notes/index.md', '../plans/next.md', '/home/me/plans/next.md'],
  ['docs/index.md', 'https://example.com/a.png', undefined],
  ['docs/index.md', '//example.com/a.png', undefined],
  ['docs/index.md', '#part', undefined],
])('in the document %s, the link %s leads to %s', (document, address, path) => {
  expect(resolveFromDocument(document, address)).toBe(path)
})

it.each([
  ['src/cart.ts#L12', 12],
  ['src/cart.ts#L12-L20', 12],
  ['guide.md#L10n', undefined],
  ['src/cart.ts', undefined],
])('the address %s contains the line %s', (address, line) => expect(lineOfAddress(address)).toBe(line))
