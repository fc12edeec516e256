/*
 * Checks the way from a workflow's definition through the form values to the inputs that are sent,
 * with a single input in each case.
 */
import { expect, it } from 'vitest'
import type { ActionsWorkflowDefinition } from '../../contracts/records/git/actionsRun.ts'
import { defaultInputValues, readDispatchInputs } from './dispatchInputs.ts'

type Input = ActionsWorkflowDefinition['inputs'][number]

/**
 * Completes each input as an optional text without a default, so that a case names only what
 * differs. The name `it` is the key that the test types into and expects.
 */
const definition = (...inputs: Partial<Input>[]): ActionsWorkflowDefinition => ({
  workflowId: 1,
  ref: 'main',
  defaultBranch: 'main',
  dispatchable: true,
  triggers: [],
  inputs: inputs.map((input) => ({
    name: 'it',
    type: 'string',
    required: false,
    description: '',
    options: [],
    ...input,
  })),
})

it.each<[string, Partial<Input>, string | boolean | undefined, string | undefined, boolean]>([
  ['a number as text', { type: 'number', defaultValue: 3 }, undefined, '3', false],
  ['an unchanged switch as off', { type: 'boolean' }, undefined, 'false', false],
  ['a switch that is on', { type: 'boolean' }, true, 'true', false],
  ['nothing for an empty optional input', {}, '  ', undefined, false],
  ['nothing while a required input is blank', { required: true }, '  ', undefined, true],
])('for the inputs of a workflow, sends %s', (_name, input, typed, sent, isMissing) => {
  const workflow = definition(input)
  // An undefined `typed` leaves the default in place: 3 becomes '3' in the form and is sent like
  // that.
  const values = { ...defaultInputValues(workflow), ...(typed !== undefined && { it: typed }) }
  expect(readDispatchInputs(workflow, values)).toEqual({
    inputs: sent === undefined ? {} : { it: sent },
    missing: isMissing ? ['it'] : [],
  })
})
