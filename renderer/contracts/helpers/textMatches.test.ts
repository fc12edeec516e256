import { expect, it } from 'vitest'
import { textMatchOffsets, withoutMarkup } from './textMatches.ts'

it.each([
  ['the **quick** *brown*\n  `fox`', 'the quick brown fox'],
  ['See [the docs](https://a.dev/x) now', 'see the docs now'],
  ['~~old~~ _new_ ***both***', 'old new both'],
  ['__init__ and src/**/*.ts, char **argv', '__init__ and src/**/*.ts, char **argv'],
  ['```sh\n  # rm -rf `*_a_*`\n```\n**now**', '\n  # rm -rf `*_a_*`\nnow'],
  ['1. ```py\n   if a:\n     b\n   ```\n   _now_', '\nif a:\n  b\nnow'],
  ['_private_name_ and 2**8**2', '_private_name_ and 2**8**2'],
])('finds the words of %s', (markdown, query) => {
  expect(textMatchOffsets(withoutMarkup(markdown), query, false)).toEqual([0])
})
