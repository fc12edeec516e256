import { expect, it } from 'vitest'
import { evaluateWhenClause } from './whenClause.ts'

it.each([
  ['  ', true],
  ["view == 'thread'", true],
  ['view != "thread', false],
  ["unknown == 'false'", true],
  ['true', false],
  ['constructor', false],
  ["!view == 'home'", true],
  ['yes || no && no', true],
  ['(yes || no) && no', false],
  ['no && yes || yes', true],
  ['(yes', false],
  ['yes yes', false],
  ['yes &&', false],
  ['yes || view == 1', false],
  ['yes & yes', false],
])('evaluates the condition %j to %s', (clause, holds) => {
  expect(evaluateWhenClause(clause, { yes: true, no: false, view: 'thread' })).toBe(holds)
})
