/*
 * Shows the details of a thread's context usage: a header with the percentage, a bar with the
 * token counts, and a list of what takes up the tokens. All figures come ready-made in one
 * summary, and the tone derived from its percentage picks the colours. If a thread id is given,
 * the token usage of its crew follows, loaded separately.
 */
import { createDeferredComponent } from '../../../shell/deferred/createDeferredComponent.tsx'
import { Gauge, X } from 'lucide-react'
import { type CSSProperties, Suspense } from 'react'
import type { CrewBinding } from '../../../contracts/records/threads/threadConfig.ts'
import { AnimatedNumber } from '../../../frame/controls/AnimatedNumber.tsx'
import { i18n } from '../../../frame/text/i18n.ts'
import { rich } from '../../../frame/text/rich.ts'
import { t } from '../../../frame/text/t.ts'
import { ThreadDock, ThreadDockBody } from '../kit/ThreadDock.tsx'
import { ThreadDockHeader } from '../kit/ThreadDockHeader.tsx'
import { ThreadDockIconButton } from '../kit/ThreadDockIconButton.tsx'
import { type ContextUsageSummary, contextUsageTone } from './contextUsageSummary.ts'

/**
 * The module arrives through a dynamic import. Should it suspend, the `Suspense` boundary below
 * has no fallback, so its place stays empty while the rest of the dock is shown.
 */
const CrewTokenUsage = createDeferredComponent(
  async () => (await import('../../sub-agents/CrewTokenUsage.tsx')).CrewTokenUsage,
)

type Props = {
  summary: ContextUsageSummary
  threadId?: string
  crewBinding?: CrewBinding | undefined
  onClose: () => void
}

export function ContextDock({ summary, threadId, crewBinding, onClose }: Props) {
  // `percent` gets no default, because the header must tell an unknown usage from 0%. `usedTokens`
  // serves only as the refresh key here, so a new count changes the key.
  const { percent, usedTokens = 0 } = summary
  return (
    <ThreadDock ariaLabel={t('Context usage')}>
      <ThreadDockHeader
        icon={Gauge}
        title={t('Context usage')}
        countLabel={
          percent === undefined
            ? t('Unknown')
            : rich('{percent}% used', { percent: <AnimatedNumber value={percent} /> })
        }
        actions={
          <ThreadDockIconButton
            danger
            label={t('Close context usage')}
            tooltip={t('Close')}
            onPress={onClose}
          >
            <X />
          </ThreadDockIconButton>
        }
      />
      <ContextUsageBar summary={summary} />
      <Suspense>
        {threadId && <CrewTokenUsage threadId={threadId} crewBinding={crewBinding} refreshKey={usedTokens} />}
      </Suspense>
    </ThreadDock>
  )
}

/**
 * Needs an entry for every `ContextTone`, since the lookup has no fallback. The class names are
 * written out in full because Tailwind finds them as plain text in the source.
 */
const TONES = {
  neutral: { text: 'text-foreground', fill: 'bg-foreground' },
  warning: { text: 'text-warning', fill: 'quorvane-context-dock__bar-fill--warning bg-warning' },
  danger: { text: 'text-danger', fill: 'quorvane-context-dock__bar-fill--danger bg-danger' },
}

/**
 * The bar is hidden from screen readers, as the text above it already gives the numbers.
 * `contextUsageSummary` leaves the breakdown empty only if neither a breakdown nor a used count
 * was reported; a reported count of 0 still gets its row.
 */
export function ContextUsageBar({
  summary: { percent, usedLabel, maxLabel, breakdown },
}: {
  summary: ContextUsageSummary
}) {
  // An unknown percentage counts as 0 for the tone, which gives neutral colours, and the bar's
  // width falls back to 0% as well. At 92 the text and the bar turn to danger, and the bar fills
  // 92% of its track.
  const tone = TONES[contextUsageTone(percent)]
  return (
    <ThreadDockBody className="flex flex-col gap-2 tabular-nums">
      <p className="flex gap-1.5 text-muted">
        <span>{t('{used} used', { used: usedLabel })}</span>
        <span aria-hidden>·</span>
        <span>{t('{max} max', { max: maxLabel })}</span>
        {percent !== undefined && <span className={`ml-auto font-medium ${tone.text}`}>{`${percent}%`}</span>}
      </p>
      <div
        aria-hidden
        className="quorvane-context-dock__bar h-1 overflow-hidden rounded-full bg-default-soft-hover"
        style={{ '--xv-context-progress': `${percent ?? 0}%` } as CSSProperties}
      >
        <div
          className={`quorvane-context-dock__bar-fill h-full w-(--xv-context-progress) transition-[width] ${tone.fill}`}
        />
      </div>
      {breakdown.length === 0 ? (
        <p className="text-muted">{t("The agent hasn't reported any usage yet.")}</p>
      ) : (
        <ul className="divide-y divide-border">
          {breakdown.map(({ id, label, tokens }) => (
            <li key={id} className="flex justify-between gap-2 py-1">
              <span className="truncate text-muted">{label}</span>
              {tokens.toLocaleString(i18n.locale)}
            </li>
          ))}
        </ul>
      )}
    </ThreadDockBody>
  )
}
