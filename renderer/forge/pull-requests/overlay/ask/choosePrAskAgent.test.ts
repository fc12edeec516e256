/*
 * Checks that the user's full access doesn't carry over to the agent that answers questions about
 * a pull request.
 */
import { expect, it } from 'vitest'
import type { AgentStatus } from '../../../../contracts/records/agents/agentStatus.ts'
import { ProviderCapabilitiesSchema } from '../../../../contracts/records/agents/capabilities.ts'
import { choosePrAskAgent } from './choosePrAskAgent.ts'

const options = (...ids: string[]) => ids.map((id) => ({ id, label: id }))

// Each row gives the policies and modes on offer, and what must follow from them: `read-only` wins
// if offered, then `plan`, and the last row adds nothing.
it.each([
  ['read-only mode', ['auto', 'read-only', 'full-access'], ['agent'], { approvalPolicy: 'read-only' }],
  [
    'plan mode, if there is no read-only mode',
    ['autoEdit', 'default', 'full-access'],
    ['agent', 'plan'],
    { mode: 'plan' },
  ],
  ['asking first, if there is neither', ['autoEdit', 'default', 'full-access'], ['agent'], {}],
])(
  'gives an agent that reads untrusted text the fewest permissions: %s',
  (_name, policies, modes, expected) => {
    // `full-access` is the agent's default here and the user's last choice below, so a result
    // without it shows that neither got through.
    const capabilities = ProviderCapabilitiesSchema.parse({
      models: options('quick'),
      modes,
      approvalPolicies: options(...policies),
      defaultApprovalPolicy: 'full-access',
      bypassPermissions: { approvalPolicy: 'full-access' },
      presentationMode: 'gui',
      presentationModes: ['gui'],
    })
    const agent = { kind: 'practice', label: 'Practice', installed: true, authState: 'ok', capabilities }
    const chosen = choosePrAskAgent({
      agents: [agent as unknown as AgentStatus],
      disabledAgents: [],
      location: { kind: 'posix', path: '/bakery' },
      lastDraftConfig: { agentKind: 'practice', model: 'quick', approvalPolicy: 'full-access' },
    })
    // `expected` is spread last, so the first row replaces `default` with `read-only`, while the
    // other two still require `default`.
    expect(chosen?.config).toMatchObject({ approvalPolicy: 'default', ...expected })
  },
)
