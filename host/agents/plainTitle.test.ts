import { expect, it } from 'vitest'
import { plainTitle } from './plainTitle.ts'

it.each([
  ['# Round the prices', 'Round the prices'],
  ['**Round the prices**\n\nThis title says…', 'Round the prices'],
  ['**Title:** "Round the prices."', 'Round the prices'],
  ['"Round the prices"', 'Round the prices'],
  ['Write `cart.ts` and **notes.md**.', 'Write cart.ts and notes.md'],
  ['Move src/**/*.js and lib/**/*.js', 'Move src/**/*.js and lib/**/*.js'],
  ['Test **/*.ts and **/*.js', 'Test **/*.ts and **/*.js'],
  ['Find *.ts and *.js', 'Find *.ts and *.js'],
  ['"Tea" or "coffee"', '"Tea" or "coffee"'],
  ['Multiply 2 * 3 * 4', 'Multiply 2 * 3 * 4'],
  ['Mend __init__.py', 'Mend __init__.py'],
])('takes %j as %j', (answer, title) => {
  expect(plainTitle(answer)).toBe(title)
})
