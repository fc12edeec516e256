import type { ActionsWorkflowDefinition } from '../../contracts/records/git/actionsRun.ts'

/*
 * Converts the inputs that a workflow defines to form values, and the form values to what is sent to the
 * forge.
 */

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

/**
 * Returns the inputs to send, and the names of required ones that are empty. Empty optional ones aren't sent,
 * so that the workflow uses its own default.
 */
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
