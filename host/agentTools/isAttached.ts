import { resolveBuiltInMcpToggles } from '../../renderer/contracts/records/extensions/builtInMcp.ts'
import type { SharedSettings } from '../../renderer/contracts/settings/sharedSettings.ts'

const TOGGLES = { browser: 'browserMcp', crossagents: 'crossagentMcp' } as const

/**
 * Whether an agent starts with this built-in MCP server. Never if the user has disabled the server.
 * Otherwise, the thread's own setting decides, or else the user's default.
 */
export function isAttached(
  id: keyof typeof TOGGLES,
  isAsked: boolean | undefined,
  settings: SharedSettings,
): boolean {
  if (isAsked === false) return false
  const toggles = resolveBuiltInMcpToggles({
    settings,
    capabilities: { mcpScope: { gui: 'launch' } },
    mode: 'gui',
    environment: { kind: 'native' },
    overrides: { [id]: isAsked === true },
  })
  return toggles[TOGGLES[id]] === true
}
