/*
 * Checks in which group placeRegistryAgents puts an agent, and whether the agent can be removed or
 * updated there. Each case sets up one agent and one machine, and the placement is condensed into
 * a few words for comparison.
 */
import { expect, it } from 'vitest'
import { testAgent, testCapabilities } from '../../../agents/testAgent.ts'
import type { InstalledAcpAgent } from '../../../contracts/records/agents/acpRegistry.ts'
import { placeRegistryAgents } from './placeRegistryAgents.ts'

type Case = {
  id: string
  record?: Partial<InstalledAcpAgent>
  kinds?: string[]
  isPaired?: boolean
  distro?: string
}

// The registry offers version 2.0.0 in every case. A record without a version gets 1.0.0. The
// scout with 3.0.0 shows that a different version counts as an update even if the installed one is
// higher.
it.each<[Case, string]>([
  [{ id: 'scout' }, 'available'],
  [{ id: 'scout', record: { version: '2.0.0' } }, 'installed removable'],
  [{ id: 'scout', record: { version: '3.0.0' } }, 'installed removable update'],
  [{ id: 'scout', record: {}, distro: 'Debian' }, 'available'],
  [{ id: 'scout', kinds: ['acp-generic:scout'], isPaired: true }, 'installed removable'],
  [{ id: 'gemini' }, 'hidden'],
  [{ id: 'gemini', record: { installKind: 'first-class' } }, 'hidden'],
  [{ id: 'gemini', record: {} }, 'installed removable update'],
  [{ id: 'codex-acp', kinds: ['codex'] }, 'installed'],
  [{ id: 'codex-acp', record: { installKind: 'first-class', version: '3.0.0' } }, 'installed removable'],
])('shows the registry agent %j as "%s"', ({ id, record, kinds = [], isPaired, distro }, expected) => {
  const stored = record && {
    id,
    name: id,
    version: '1.0.0',
    installedAt: 'then',
    adapterKind: id,
    installKind: 'generic' as const,
    ...record,
  }
  // The query has capitals and outer spaces, while the description says "An agent", so the cases
  // also depend on the search ignoring both.
  const { installed, available } = placeRegistryAgents(
    [{ id, name: id, version: '2.0.0', description: 'An agent', distribution: {} }],
    ' AGENT ',
    {
      statuses: kinds.map((kind) => testAgent(kind, testCapabilities([]))),
      records: isPaired ? undefined : { ...(stored && { [id]: stored }) },
      environment: distro ? { kind: 'wsl', distro } : { kind: 'native' },
    },
  )
  const [card] = installed
  expect(
    [
      available[0] && 'available',
      card && 'installed',
      card?.isFromRegistry && 'removable',
      card?.hasUpdate && 'update',
    ]
      .filter(Boolean)
      .join(' ') || 'hidden',
  ).toBe(expected)
})
