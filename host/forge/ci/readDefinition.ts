import * as z from 'zod'
import type { ActionsWorkflowDefinition } from '../../../renderer/contracts/records/git/actionsRun.ts'
import { readYamlEntries } from '../../readYamlEntries.ts'

/** With the most inputs that the forge takes, and a paragraph about each. */
const MAX_EVENTS_LENGTH = 32 * 1024

type Read = Pick<ActionsWorkflowDefinition, 'dispatchable' | 'triggers' | 'inputs'>

const scalar = z.union([z.string(), z.number(), z.boolean()])
const InputSchema = z
  .object({
    type: z.string().catch('string'),
    description: scalar.transform(String).catch(''),
    required: z.boolean().catch(false),
    default: scalar.optional().catch(undefined),
    options: z.array(scalar.transform(String)).catch([]),
  })
  // An input may be no more than its name.
  .catch({ type: 'string', description: '', required: false, default: undefined, options: [] })
const ByHandSchema = z.object({ inputs: z.record(z.string(), InputSchema).catch({}) }).catch({ inputs: {} })

/** What a workflow's file says about its start. The forge has no answer to that. */
export function readDefinition(source: string): Read {
  const events = readEvents(source)
  const byHand = ByHandSchema.parse(events.workflow_dispatch)
  return {
    dispatchable: 'workflow_dispatch' in events,
    triggers: Object.keys(events),
    inputs: Object.entries(byHand.inputs).map(([name, input]) => {
      const defaultValue = usualValue(input)
      const { type, description, required, options } = input
      return {
        name,
        type,
        description,
        required,
        options,
        ...(defaultValue !== undefined && { defaultValue }),
      }
    }),
  }
}

/** One event, a list of them, or each with its own settings. */
function readEvents(source: string): Record<string, unknown> {
  const read = readYamlEntries(source, ['on'], MAX_EVENTS_LENGTH)
  const on = read?.hasFault ? undefined : read?.fields.on
  if (typeof on === 'string') return { [on]: null }
  if (Array.isArray(on)) return Object.fromEntries(on.map((event) => [String(event), null]))
  return typeof on === 'object' && on !== null ? { ...on } : {}
}

function usualValue({ type, default: value, options }: z.infer<typeof InputSchema>) {
  if (type === 'boolean') return value === undefined ? undefined : String(value) === 'true'
  // The forge's own form has the first option chosen.
  return type === 'choice' ? String(value ?? options[0] ?? '') || undefined : value
}
