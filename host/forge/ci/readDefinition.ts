import * as z from 'zod'
import type { ActionsWorkflowDefinition } from '../../../renderer/contracts/records/git/actionsRun.ts'
import { readYamlEntries } from '../../readYamlEntries.ts'

/**
 * The maximum length of a workflow's `on` section. Enough for the maximum number of inputs, each with a long
 * description.
 */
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
  // The defaults for an input that a workflow declares by its name alone.
  .catch({ type: 'string', description: '', required: false, default: undefined, options: [] })
const ByHandSchema = z.object({ inputs: z.record(z.string(), InputSchema).catch({}) }).catch({ inputs: {} })

/** Reads a workflow's triggers and inputs from its file, because the forge has no API for them. */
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

/**
 * Reads a workflow's `on` section, which may contain a single event, a list, or an object with the settings
 * of each event.
 */
function readEvents(source: string): Record<string, unknown> {
  const read = readYamlEntries(source, ['on'], MAX_EVENTS_LENGTH)
  const on = read?.hasFault ? undefined : read?.fields.on
  if (typeof on === 'string') return { [on]: null }
  if (Array.isArray(on)) return Object.fromEntries(on.map((event) => [String(event), null]))
  return typeof on === 'object' && on !== null ? { ...on } : {}
}

function usualValue({ type, default: value, options }: z.infer<typeof InputSchema>) {
  if (type === 'boolean') return value === undefined ? undefined : String(value) === 'true'
  // Preselect the first option, like the forge's own form.
  return type === 'choice' ? String(value ?? options[0] ?? '') || undefined : value
}
