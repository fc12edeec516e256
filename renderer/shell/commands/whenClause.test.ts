/*
 * Checks operator precedence, missing values and malformed input in the conditions of key
 * bindings.
 */
import { expect, it } from 'vitest'
import { evaluateWhenClause } from './whenClause.ts'

const context = { yes: true, no: false, view: 'thread' }

// `!` negates the whole comparison after it, `&&` binds more tightly than `||`, and an unclosed
// quote is accepted.
it.each([
  ['  ', true],
  ["view == 'thread'", true],
  ['view != "thread', false],
  ["!view == 'home'", true],
  ['yes || no && no', true],
  ['(yes || no) && no', false],
  ['no && yes || yes', true],
])('evaluates the condition %j to %s', (clause, holds) => {
  expect(evaluateWhenClause(clause, context)).toBe(holds)
})

// `true` is an ordinary name here, not a literal, and inherited properties such as `constructor`
// don't count.
it.each([
  ["unknown == 'false'", true],
  ['true', false],
  ['constructor', false],
])('treats an unknown value as false, and so evaluates the condition %j to %s', (clause, holds) => {
  expect(evaluateWhenClause(clause, context)).toBe(holds)
})

it.each(['(yes', 'yes yes', 'yes &&', 'yes || view == 1', 'yes & yes'])(
  'evaluates the malformed condition %j to false',
  (clause) => {
    expect(evaluateWhenClause(clause, context)).toBe(false)
  },
)
