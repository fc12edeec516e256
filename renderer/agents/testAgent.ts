import type { AgentStatus } from '../contracts/records/agents/agentStatus.ts'
import {
  type ModelFamily,
  type ProviderCapabilities,
  ProviderCapabilitiesSchema,
} from '../contracts/records/agents/capabilities.ts'

/* Test data for agents. */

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
 * Returns a model family with the option `speed`. The effort is part of each model: "quick-high" is the model
 * with speed `quick` and effort `high`.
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
