/*
 * Lays out a user's activity from statistics that arrive in two parts, core and tokens, each with
 * its own loading flag. Sections appear at once and show placeholders for the part they still wait
 * for. The provider and account lists rank by tokens if that metric is selected and token data has
 * entries for them, and otherwise fall back to the core figures, which count prompts. Changes of
 * the metric and sharing are left to the caller.
 */
import { Share2 } from 'lucide-react'
import { isGenericAgentKind } from '../../contracts/records/agents/providerKind.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { t } from '../../frame/text/t.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { formatTokenCount } from '../statistics/formatters.ts'
import { ProfileHeadlineCard, type StatsMetric } from './activity/ProfileHeadlineCard.tsx'
import { ProfileRecordsGrid } from './activity/ProfileRecordsGrid.tsx'
import { ProfileInsightsSection } from './insights/ProfileInsightsSection.tsx'
import { AiActionsList } from './lists/AiActionsList.tsx'
import { ShareBarList, tokenShareEntry } from './lists/ShareBarList.tsx'
import { loadingRowsFor, TopModelsList } from './lists/TopModelsList.tsx'
import { TopUsageList } from './lists/TopUsageList.tsx'
import type { ProfileStats } from './loading/useProfileStats.ts'
import { ProfileIdentityHeader } from './ProfileIdentityHeader.tsx'

type Props = {
  stats: ProfileStats
  metric: StatsMetric
  /**
   * Passed on negated, so the headline card defaults to tokens while loading only if the user
   * hasn't chosen a metric.
   */
  hasChosenMetric: boolean
  onMetricChange: (metric: StatsMetric) => void
  onShare: () => void
}

/**
 * The breakpoint is a container query, so the two columns depend on the width of the surrounding
 * container and not on that of the window.
 */
const PAIR = 'grid items-start gap-6 @min-[640px]:grid-cols-2'

export function ActivityView({ stats, metric, hasChosenMetric, onMetricChange, onShare }: Props) {
  const { core, tokens, tokensLoading, selection } = stats
  // Hides the browser's global `window` within this component.
  const { window } = selection
  // Awaited means that there is nothing to show yet. During a reload the earlier data is still
  // there, so this stays false and the figures aren't replaced by placeholders.
  const isCoreAwaited = stats.coreLoading && !core
  const areTokensAwaited = tokensLoading && !tokens
  // Each flag marks one kind of detail as partial, so a gap in the skills doesn't affect the
  // streaks.
  const incomplete = core?.incompleteDetails
  // Also true while there are no tokens, because only a token report can mark its peak as
  // incomplete.
  const peakAvailable = !tokens?.incompletePeak

  const tokenLists = metric === 'tokens' && tokens?.available ? tokens : undefined
  // Providers and accounts are tested separately. If the token report has providers but no
  // accounts, the first list ranks by tokens and the second by prompts.
  const providersByTokens = tokenLists && tokenLists.providers.length > 0
  const accountsByTokens = tokenLists && tokenLists.accounts.length > 0
  const accounts = accountsByTokens ? tokenLists.accounts.map(tokenShareEntry) : (core?.accounts ?? [])
  // The key of an agent's profile contains a colon. Agents from a registry also have one, but aren't
  // profiles.
  const hasProfiles = accounts.some(({ key }) => key.includes(':') && !isGenericAgentKind(key))
  // Must get the same flag that chose the entries of the list, or token counts would appear under
  // the caption for prompts.
  const measured = (byTokens: boolean | undefined) =>
    byTokens
      ? { caption: t('by tokens'), formatValue: formatTokenCount }
      : { caption: t('by prompts'), formatValue: undefined }
  // An empty list may only mean that details were cut, so the text mustn't claim then that nothing
  // was used.
  const listFallback = (isCut: boolean | undefined, empty: string) =>
    isCut ? t('Some details are missing for this range') : empty

  // The provider list waits for tokens even if the core data is there, and takes its number of
  // placeholder rows from the core providers. The accounts appear only without a provider filter,
  // with at least two entries, one of them a profile. For example, the keys a and a:work qualify
  // if the second isn't a registry agent, while a and b don't. Sharing is disabled until the core
  // data is there, and while the streaks or the peak are incomplete.
  return (
    <div aria-busy={stats.coreLoading || tokensLoading} className="flex flex-col gap-6">
      {(stats.coreLoading || tokensLoading) && (
        <span role="status" className="sr-only">
          {t('Loading your activity')}
        </span>
      )}
      <ProfileIdentityHeader
        identity={stats.identity}
        actions={
          !isRemoteHttpWebsocketTransport() && (
            <Button
              size="sm"
              variant="secondary"
              isDisabled={!core || incomplete?.streaks === true || !peakAvailable}
              onPress={onShare}
            >
              <Share2 aria-hidden />
              {t('Share')}
            </Button>
          )
        }
      />
      <div className="flex flex-col gap-2">
        <ProfileHeadlineCard
          core={core}
          coreLoading={isCoreAwaited}
          tokens={tokens}
          tokensLoading={tokensLoading}
          window={window}
          metric={metric}
          defaultToTokensWhileLoading={!hasChosenMetric}
          onMetricChange={onMetricChange}
          peakAvailable={peakAvailable}
        />
        <ProfileRecordsGrid
          core={core}
          coreLoading={isCoreAwaited}
          tokens={tokens}
          tokensLoading={tokensLoading}
          streaksAvailable={!incomplete?.streaks}
          peakAvailable={peakAvailable}
        />
      </div>
      <ProfileInsightsSection
        core={core}
        tokens={tokens}
        envs={stats.envSummaries}
        window={window}
        loading={isCoreAwaited}
        skillsAvailable={!incomplete?.skills}
      />
      <div className={PAIR}>
        <TopUsageList
          title={t('Skills')}
          items={core?.skills ?? []}
          loading={isCoreAwaited}
          emptyText={listFallback(incomplete?.skills, t('No skills used yet'))}
        />
        <TopUsageList
          title={t('MCP servers')}
          items={core?.mcps ?? []}
          loading={isCoreAwaited}
          emptyText={listFallback(incomplete?.mcps, t('No MCP servers used yet'))}
        />
      </div>
      <div className={PAIR}>
        <ShareBarList
          title={t('Providers')}
          entries={providersByTokens ? tokenLists.providers.map(tokenShareEntry) : (core?.providers ?? [])}
          loading={isCoreAwaited || areTokensAwaited}
          loadingRows={loadingRowsFor(core?.providers ?? [])}
          emptyText={t('No providers yet')}
          {...measured(providersByTokens)}
        />
        <TopModelsList
          tokens={tokens}
          coreModels={core?.models ?? []}
          tokensLoading={tokensLoading || isCoreAwaited}
          metric={metric}
        />
      </div>
      {!selection.provider && accounts.length > 1 && hasProfiles && (
        <ShareBarList title={t('Accounts')} entries={accounts} limit={12} {...measured(accountsByTokens)} />
      )}
      <div className={PAIR}>
        <ShareBarList
          title={t('Modes')}
          entries={core?.modes ?? []}
          loading={isCoreAwaited}
          loadingRows={2}
          emptyText={t('No modes yet')}
        />
        <AiActionsList actions={core?.aiActions ?? []} loading={isCoreAwaited} />
      </div>
    </div>
  )
}
