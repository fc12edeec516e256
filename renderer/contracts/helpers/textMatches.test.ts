/*
 * Checks that text stripped of its marks can be searched for what a reader sees, first for
 * Markdown in general and then for a user's message, where inline code keeps its backticks and
 * headings their `#`.
 */
import { expect, it } from 'vitest'
import { textMatchOffsets, withoutMarkup, withoutUsersMarkup } from './textMatches.ts'

it.each([
  ['the **quick** *brown*\n  `fox`', 'the quick brown fox'],
  ['See [the docs](https://a.dev/x) now', 'see the docs now'],
  ['See [cart.ts](/home/my shop/cart.ts:3) now', 'see cart.ts now'],
  ['~~old~~ _new_ ***both***', 'old new both'],
  ['__init__ and src/**/*.ts, char **argv', '__init__ and src/**/*.ts, char **argv'],
  ['```sh\n  # rm -rf `*_a_*`\n```\n**now**', '\n  # rm -rf `*_a_*`\nnow'],
  ['1. ```py\n   if a:\n     b\n   ```\n   _now_', '\nif a:\n  b\nnow'],
  ['请**注意**以下：これは*重要*です', '请注意以下：これは重要です'],
  ['**注意：**请看', '注意：请看'],
  ['_private_name_ and 2**8**2', '_private_name_ and 2**8**2'],
])('reads the markdown %j as the displayed text %j', (markdown, query) => {
  // Exactly one match at position 0 is required, so a mark left before or inside the text fails
  // the case, but leftovers after it go unnoticed.
  expect(textMatchOffsets(withoutMarkup(markdown), query, false)).toEqual([0])
})

it.each([
  ['  # Keep `*_a_*`\n    if a_:\n* _b_', '  # Keep `*_a_*`\n    if a_:\n* _b_'],
  ['请**注意**以下', '请注意以下'],
  ['**Why** `**so**`?\n```py\nif a:\n  b\n```\n[here](https://a.dev/x)', 'Why `**so**`?\n\nif a:\n  b\nhere'],
])("reads a user's message %j as the displayed text %j", (written, query) => {
  expect(textMatchOffsets(withoutUsersMarkup(written), query, false)).toEqual([0])
})
