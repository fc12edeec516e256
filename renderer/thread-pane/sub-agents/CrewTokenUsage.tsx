/*
 * Lists a thread's token counts and estimated cost per member, read from the host. The outer
 * component only decides whether to show anything; the inner one loads the numbers, turns each
 * member's key into a name and adds up the costs. Nothing is drawn until a reading with at least
 * one member has arrived.
 */
import { useHostAgentStatusLists } from '../../agents/statuses/hostAgentStatuses.ts'
import { composerModelLabel } from '../../composer/controls/crew/crewTexts.ts'
import type { CrewBinding } from '../../contracts/records/threads/threadConfig.ts'
import { i18n } from '../../frame/text/i18n.ts'
import { t } from '../../frame/text/t.ts'
import { useLoaded } from '../../frame/util/useLoaded.ts'
import { callHost } from '../../runtime/bridge.ts'
import { useThread } from '../../state/selectors/records.ts'
import { tokenLabel } from '../docks/context/contextUsageSummary.ts'

/**
 * Raise `refreshKey` to have the tokens read again. At zero, the reading doesn't wait for
 * `SETTLE_MS`.
 */
type Props = { threadId: string; crewBinding?: CrewBinding | undefined; refreshKey: number }

/**
 * How long to wait after the context's size has changed before reading the tokens, because the host records a
 * turn's tokens a moment after it reports that size.
 */
const SETTLE_MS = 300
const POLL_MS = 15_000

/** Shows the tokens that each agent of a thread has used. Only the window's own host reports them. */
export function CrewTokenUsage(props: Props) {
  const thread = useThread(props.threadId)
  // The key gives each thread its own `MemberUsage`, so state isn't carried over from one thread
  // to another.
  return thread && !thread.remoteServerId && <MemberUsage key={thread.id} {...props} />
}

function MemberUsage({ threadId, crewBinding, refreshKey }: Props) {
  const { value: usage } = useLoaded([threadId], () => callHost('dbGetThreadTokenUsage', threadId), {
    version: refreshKey,
    delayMs: refreshKey > 0 ? SETTLE_MS : 0,
    pollMs: POLL_MS,
  })
  const members = usage?.members ?? []
  const statuses = useHostAgentStatusLists(undefined).windows
  if (members.length === 0) return null

  // Member keys are `lead`, `helper` or `role:` plus a role id. `role:r1` is looked up as `r1`,
  // and shows as `r1` if the bound crew has no such role or no crew is bound.
  function nameOf(member: string): string {
    if (member === 'lead') return t('Lead')
    if (member === 'helper') return t('Helpers')
    const roleId = member.slice('role:'.length)
    return crewBinding?.roles.find(({ id }) => id === roleId)?.label ?? roleId
  }
  // A cost of zero is still shown if some tokens were priced. Without either, the amount is left
  // out, so that an unknown price doesn't read as free.
  const hasPrice = ({ costUsd, pricedTotal }: (typeof members)[number]) => costUsd > 0 || pricedTotal > 0
  return (
    <section
      aria-label={t('Token usage')}
      className="flex flex-col gap-1.5 border-t border-border px-3 py-2 tabular-nums"
    >
      <p className="flex justify-between font-medium">
        {t('Token usage')}
        {members.some(hasPrice) && (
          <span>{formatCost(members.reduce((sum, { costUsd }) => sum + costUsd, 0))}</span>
        )}
      </p>
      {members.map((entry) => {
        const { member, provider, model, total, tokens } = entry
        const modelLabel = model ? composerModelLabel(statuses, { agentKind: provider, model }) : provider
        return (
          <div key={`${member}:${provider}:${model}`}>
            <p className="flex justify-between gap-2">
              <span className="truncate">{`${nameOf(member)} · ${modelLabel}`}</span>
              {hasPrice(entry) && formatCost(entry.costUsd)}
            </p>
            <p className="text-xs text-muted">
              {t(
                '{total} tokens · {cacheRead} read from cache · {cacheWrite} written to cache · {output} output',
                {
                  total: tokenLabel(total),
                  cacheRead: tokenLabel(tokens.cacheRead),
                  cacheWrite: tokenLabel(tokens.cacheWrite),
                  output: tokenLabel(tokens.output),
                },
              )}
            </p>
          </div>
        )
      })}
      <p className="text-xs text-muted">
        {members.some(({ total, pricedTotal }) => pricedTotal < total)
          ? t("Some tokens have no known price and aren't included in the cost.")
          : t('Costs are estimates. Your plan may bill differently.')}
      </p>
    </section>
  )
}

/**
 * Number formatting follows the user's locale, but the currency stays US dollars; no conversion
 * takes place.
 */
const formatCost = (usd: number) => usd.toLocaleString(i18n.locale, { style: 'currency', currency: 'USD' })
