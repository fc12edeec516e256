import { t } from '../../../frame/text/t.ts'
import type { McpServerToggle } from '../../menus/buildMcpServerToggles.ts'
import type { McpMention } from './buildMentionResults.ts'

/** The servers that the agent has, or gets once they are chosen. */
export function listMcpMentions(servers: readonly McpServerToggle[]): McpMention[] {
  return servers
    .filter(({ enabled, onToggle }) => enabled || onToggle)
    .map(({ id, name, enabled }) => ({
      id,
      name,
      enabled,
      ...(!enabled && { detail: t('Turn on {name}', { name }) }),
    }))
}
