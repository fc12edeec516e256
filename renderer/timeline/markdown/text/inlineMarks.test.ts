/*
 * Draws the parsed parts of each sample as HTML to compare them with the expected string, then
 * expects the plain-text version to equal that string without its tags.
 */
import { expect, it } from 'vitest'
import { splitInlineMarks, withoutInlineMarks } from './inlineMarks.ts'

// Equal strings in a row mean that no mark may be recognised: in `x*2*3`, the first asterisk
// follows a letter, so `isEmphasis` rejects the pair.
it.each([
  ['Keep **both** in `src/cart.ts`?', 'Keep <strong>both</strong> in <code>src/cart.ts</code>?'],
  ['**Use `npm ci`** (recommended)', '<strong>Use <code>npm ci</code></strong> (recommended)'],
  ['`` a ` b `` is *really* odd', '<code>a ` b</code> is <em>really</em> odd'],
  ['`**/*.ts` and **两者**都', '<code>**/*.ts</code> and <strong>两者</strong>都'],
  // Text that only looks like markup.
  ['Lint src/**/*.ts and **/*.test.ts?', 'Lint src/**/*.ts and **/*.test.ts?'],
  ['2 ** 3 ** 4, x*2*3, *.ts, *.js', '2 ** 3 ** 4, x*2*3, *.ts, *.js'],
  ['Run git log`? ** no', 'Run git log`? ** no'],
  ["No rule for `a' or `b'", "No rule for `a' or `b'"],
])('formats “%s” as “%s”', (written, shown) => {
  // Recursive, because bold text may contain code. Joining hides where plain text was cut into
  // pieces.
  const draw = (parts: ReturnType<typeof splitInlineMarks>): string =>
    parts
      .map((part) => (typeof part === 'string' ? part : `<${part.mark}>${draw(part.parts)}</${part.mark}>`))
      .join('')
  expect(draw(splitInlineMarks(written))).toBe(shown)
  expect(withoutInlineMarks(written)).toBe(shown.replace(/<\/?(?:strong|em|code)>/g, ''))
})
