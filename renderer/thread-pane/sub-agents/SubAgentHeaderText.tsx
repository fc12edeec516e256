/*
 * Works out a title and an optional second line for a sub-agent's call, and draws both or one of
 * them. The builder is exported separately, so the same texts can be used without the component.
 */
import type { RuntimePayload } from '../../contracts/records/threads/runtimeEvent.ts'
import { t } from '../../frame/text/t.ts'
import { toolCallTitle } from '../../state/conversation/projection/tools/toolCallTitle.ts'
import { trimmedText } from '../../state/conversation/items/payload.ts'
import { isCrossagentToolCall } from '../../state/conversation/items/toolCalls.ts'
import {
  splitSubAgentTitle,
  subAgentProgressChips,
  subAgentProgressOf,
} from '../../timeline/rows/subAgentRun/subAgentProgress.ts'
import { useRuntimeItem } from '../../timeline/useRuntimeItem.ts'

type Props = {
  threadId: string
  parentItemId: string
  compact?: boolean
  part?: 'all' | 'title' | 'description'
}

export function SubAgentHeaderText({ threadId, parentItemId, compact, part = 'all' }: Props) {
  const text = buildSubAgentHeaderText(useRuntimeItem(threadId, parentItemId)?.payload)
  const title = (
    <span className={`block truncate font-medium ${compact ? 'text-xs' : 'text-sm'}`}>{text.title}</span>
  )
  const description = text.description && (
    <span className="block truncate text-2xs font-normal text-muted">{text.description}</span>
  )
  if (part !== 'all') return part === 'title' ? title : description
  return (
    <span className="quorvane-subagent-header-text block min-w-0">
      {title}
      {description}
    </span>
  )
}

/**
 * Tries the sources in order: the meta part of the title, then a crossagent's name, then chips for
 * model and effort. The first that applies gives the description.
 */
export function buildSubAgentHeaderText(call: RuntimePayload | undefined): {
  title: string
  description?: string
} {
  if (!call) return { title: t('Sub-agent') }
  const isCrossagent = isCrossagentToolCall(call)
  const generic = isCrossagent ? t('Other agent') : t('Sub-agent')
  const base = toolCallTitle(call).title || generic
  const { title, meta } = splitSubAgentTitle(base)
  if (meta) return { title, description: meta }
  const name = trimmedText(call.name)
  // A crossagent's name serves as the description only if it contains the ' · ' separator. The
  // call's own title then stays above it, or the generic one if it has none.
  if (isCrossagent && name?.includes(' · '))
    return {
      title: trimmedText(call.title) ? base : generic,
      description: splitSubAgentTitle(name).meta ?? name,
    }
  const { model, effort } = subAgentProgressOf(call)
  const chips = subAgentProgressChips({ progress: { model, effort } })
  // Without chips, the join gives an empty string, which the component treats as no description.
  return { title: base, description: chips.map(({ label }) => label).join(' · ') }
}
