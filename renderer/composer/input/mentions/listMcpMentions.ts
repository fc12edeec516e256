import { t } from '../../../frame/text/t.ts'
import type { McpServerToggle } from '../../menus/buildMcpServerToggles.ts'
import type { McpMention } from './buildMentionResults.ts'

/** Returns the servers that are enabled, or that can be enabled by mentioning them. */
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
