/*
 * Picks the title for a call to another agent from three things: the description, the agent's type
 * and the kind of call. The branches run from the most specific combination to the plainest, so
 * their order matters: a resumed crossagent call must be caught before the branches that test only
 * one of the two flags.
 */
import { type Fields } from '../../../contracts/helpers/isRecord.ts'
import { t } from '../../../frame/text/t.ts'
import { firstText, trimmedText } from '../../runtime/payload.ts'

export type SubAgentTitleOptions = {
  /** The fallback says more than the arguments do. */
  preferFallback?: boolean
  isCrossagent?: boolean
  isCrew?: boolean
  isResume?: boolean
  /** Leaves out that it is an agent, where that is plain. */
  bare?: boolean
  subAgentType?: string | undefined
}

/** What a call to another agent is about, and which agent takes it. */
export function subAgentTitle(
  args: Fields,
  fallback: string | undefined,
  options: SubAgentTitleOptions = {},
): string {
  const { preferFallback, isCrossagent, isCrew, isResume, bare } = options
  // An empty fallback doesn't win even with `preferFallback`; the description from the arguments
  // is tried next.
  const description = (preferFallback && fallback) || trimmedText(args.description) || fallback
  const subagent =
    firstText(args, 'subagent_type', 'agent_type', 'agentType') ?? trimmedText(options.subAgentType)
  const values = { subagent, description }

  // Without a known agent type, a crew call gets the same titles as other calls.
  if (isCrew && subagent && !bare) {
    if (isResume) return description ? t('3_lIeG', values) : t('gwAhdP', values)
    return description ? t('kwtdtq', values) : t('C_uQi5', values)
  }
  // A resumed call that isn't crossagent passes by even when `bare` is set, so its title still
  // comes from the `isResume` branch below.
  if (bare && (isCrossagent || !isResume)) {
    return description || subagent || (isCrossagent ? t('eLMg5Q') : t('iEQQyu'))
  }
  if (isResume && isCrossagent) {
    if (subagent) return description ? t('EJx1EP', values) : t('skh5cZ', values)
    return description ? t('y9yI2f', values) : t('o1Qmpm')
  }
  if (isResume) {
    if (subagent) return description ? t('DsJLAi', values) : t('iLEwy8', values)
    return description ? t('ZRVGDf', values) : t('gAQ0Un')
  }
  if (isCrossagent) {
    if (subagent) return description ? t('Y4Os6q', values) : t('jltbl_', values)
    return description ? t('Ifnen0', values) : t('eLMg5Q')
  }
  if (subagent) return description ? t('hfBOWL', values) : t('xdNLZ_', values)
  return description ? t('wfy26f', values) : t('iEQQyu')
}
