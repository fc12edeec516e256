import type { ActionsWorkflowDefinition } from '../../contracts/records/git/actionsRun.ts'

/* The form of a workflow's inputs, without the form. */

export type DispatchValues = Readonly<Record<string, string | boolean>>

export function defaultInputValues({ inputs }: ActionsWorkflowDefinition): DispatchValues {
  return Object.fromEntries(
    inputs.map(({ name, type, defaultValue }) => [
      name,
      typeof defaultValue === 'number'
        ? String(defaultValue)
        : (defaultValue ?? (type === 'boolean' ? false : '')),
    ]),
  )
}

/** What is sent, and which required inputs are still empty. An empty optional one is left to the workflow. */
export function readDispatchInputs({ inputs }: ActionsWorkflowDefinition, values: DispatchValues) {
  const sent: Record<string, string> = {}
  const missing: string[] = []
  for (const { name, type, required } of inputs) {
    const text = String(values[name] ?? '').trim()
    if (text || type === 'boolean') sent[name] = text || 'false'
    else if (required) missing.push(name)
  }
  return { inputs: sent, missing }
}
