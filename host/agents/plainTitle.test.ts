import { expect, it } from 'vitest'
import { plainTitle } from './plainTitle.ts'

it.each([
  ['# Round the prices', 'Round the prices'],
  ['**Round the prices**\n\nThis title says…', 'Round the prices'],
  ['**Title:** "Round the prices."', 'Round the prices'],
  ['"Round the prices"', 'Round the prices'],
  ['Write `cart.ts` and **notes.md**.', 'Write cart.ts and notes.md'],
  ['See [the **cart** module](https://example.com/a_(b)?c=1) of [#12](/12)', 'See the cart module of #12'],
  ['Mend [the cart](/my shop/cart.ts) and [note](see there)', 'Mend the cart and [note](see there)'],
])('turns the answer %j into the title %j', (answer, title) => {
  expect(plainTitle(answer)).toBe(title)
})

it.each([
  'Call handlers[0](event) for [x] (y)',
  'Move src/**/*.js and lib/**/*.js',
  'Test **/*.ts and **/*.js',
  'Find *.ts and *.js',
  '"Tea" or "coffee"',
  'Multiply 2 * 3 * 4',
  'Mend __init__.py',
])('uses the answer %j as the title without changes', (answer) => {
  expect(plainTitle(answer)).toBe(answer)
})
