import type { AgentStatus } from '../contracts/records/agents/agentStatus.ts'
import {
  type ModelFamily,
  type ProviderCapabilities,
  ProviderCapabilitiesSchema,
} from '../contracts/records/agents/capabilities.ts'

/* For tests. */

export function testCapabilities(
  models: readonly string[],
  fields: Partial<ProviderCapabilities> = {},
): ProviderCapabilities {
  return ProviderCapabilitiesSchema.parse({
    models: models.map((id) => ({ id, label: id.toUpperCase() })),
    ...fields,
  })
}

export function testAgent(kind: string, capabilities: ProviderCapabilities): AgentStatus {
  return { kind, label: kind, installed: true, authState: 'authenticated', capabilities }
}

/**
 * A family with one selector, `speed`, and an effort bound to the member: "quick-high" is the model for the speed
 * `quick` at effort `high`.
 */
export function testFamily(members: readonly string[], fields: Partial<ModelFamily> = {}): ModelFamily {
  return {
    model: members[0] ?? '',
    label: 'Family',
    selectors: [
      {
        id: 'speed',
        labelKey: 'thread.transferBusy',
        options: [
          { id: 'quick', label: 'Quick' },
          { id: 'steady', label: 'Steady' },
        ],
      },
    ],
    bindings: { effort: 'model', fast: 'config' },
    members: members.map((model) => {
      const [speed = '', effort = ''] = model.split('-')
      return { model, selections: { speed }, effort }
    }),
    ...fields,
  }
}
