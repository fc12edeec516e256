/*
 * Checks that `readDefinition` copes with each form that an `on` section can take, and answers
 * with empty or default values instead of throwing when a file is broken.
 */
import { expect, it } from 'vitest'
import { readDefinition } from './readDefinition.ts'

it.each([
  ['one event', 'on: push', ['push'], false],
  ['a list', 'on: [push, workflow_dispatch]', ['push', 'workflow_dispatch'], true],
  [
    'several events with settings',
    'on:\n  workflow_dispatch:\n  push:\n    tags: [a]',
    ['workflow_dispatch', 'push'],
    true,
  ],
  ['a file that is not a workflow', '- one\n- two', [], false],
  ['invalid YAML', 'on: [push', [], false],
  ['an empty file', '', [], false],
])('reads the triggers of a workflow (%s): $2', (_name, source, triggers, dispatchable) => {
  expect(readDefinition(source)).toEqual({ triggers, dispatchable, inputs: [] })
})

it('reads workflow inputs with missing fields or values of the wrong type', () => {
  // Here `yes` is read as text, not as a boolean, so `required` falls back to false. The quoted
  // 'true' still becomes a boolean default, and the numeric options become strings, the first of
  // which is preselected.
  const { inputs } = readDefinition(`on:
  workflow_dispatch:
    inputs:
      bare:
      flag: { type: boolean, default: 'true', required: yes }
      level: { type: choice, options: [1, 2] }
      count: { type: number, default: 3 }`)
  const plain = { description: '', required: false, options: [] }
  expect(inputs).toEqual([
    { ...plain, name: 'bare', type: 'string' },
    { ...plain, name: 'flag', type: 'boolean', defaultValue: true },
    { ...plain, name: 'level', type: 'choice', options: ['1', '2'], defaultValue: '1' },
    { ...plain, name: 'count', type: 'number', defaultValue: 3 },
  ])
})
