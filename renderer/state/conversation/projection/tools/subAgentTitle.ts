import { type Fields } from '../../../../contracts/helpers/isRecord.ts'
import { t } from '../../../../frame/text/t.ts'
import { firstText, trimmedText } from '../../items/payload.ts'

export type SubAgentTitleOptions = {
  /** Whether the `fallback` title describes the task better than the arguments of the tool call. */
  preferFallback?: boolean
  isCrossagent?: boolean
  isCrew?: boolean
  isResume?: boolean
  /**
   * Returns only the task's description, if there is one, where the context shows that an agent runs the
   * task. Ignored if a sub-agent continues its work.
   */
  bare?: boolean
  subAgentType?: string | undefined
}

/** Returns what a call to another agent is about, and which agent runs it. */
export function subAgentTitle(
  args: Fields,
  fallback: string | undefined,
  options: SubAgentTitleOptions = {},
): string {
  const { preferFallback, isCrossagent, isCrew, isResume, bare } = options
  const description = (preferFallback && fallback) || trimmedText(args.description) || fallback
  const subagent =
    firstText(args, 'subagent_type', 'agent_type', 'agentType') ?? trimmedText(options.subAgentType)
  const values = { subagent, description }

  if (isCrew && subagent && !bare) {
    if (isResume)
      return description
        ? t('{subagent} (crew) continues: {description}', values)
        : t('{subagent} (crew) continues', values)
    return description ? t('{subagent} (crew): {description}', values) : t('{subagent} (crew)', values)
  }
  if (bare && (isCrossagent || !isResume)) {
    return description || subagent || (isCrossagent ? t('Other agent') : t('Agent'))
  }
  if (isResume && isCrossagent) {
    if (subagent)
      return description
        ? t('{subagent} continues: {description}', values)
        : t('{subagent} continues', values)
    return description ? t('Other agent continues: {description}', values) : t('Other agent continues')
  }
  if (isResume) {
    if (subagent)
      return description
        ? t('{subagent} agent continues: {description}', values)
        : t('{subagent} agent continues', values)
    return description ? t('Agent continues: {description}', values) : t('Agent continues')
  }
  if (isCrossagent) {
    if (subagent) return description ? t('{subagent}: {description}', values) : t('{subagent}', values)
    return description ? t('Other agent: {description}', values) : t('Other agent')
  }
  if (subagent)
    return description ? t('{subagent} agent: {description}', values) : t('{subagent} agent', values)
  return description ? t('Agent: {description}', values) : t('Agent')
}
