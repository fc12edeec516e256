/*
 * Draws the context usage as a progress ring, once inside a button with a tooltip and once as a
 * bare ring. Both take the stroke colour from the tone of the percentage, and also expose the tone
 * as a data attribute.
 */
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { t } from '../../../frame/text/t.ts'
import { ThreadDockProgressRing } from '../kit/ThreadDockProgressRing.tsx'
import { type ContextUsageSummary, contextUsageTone } from './contextUsageSummary.ts'

const STROKES = { neutral: 'var(--foreground)', warning: 'var(--warning)', danger: 'var(--danger)' }

/** A button with a ring that shows how full the agent's context window is. It opens the details. */
export function ContextUsageIndicator(props: {
  summary: ContextUsageSummary
  isOpen: boolean
  onToggle: () => void
}) {
  const { summary, isOpen, onToggle } = props
  const { percent, headline, detail, usedLabel, maxLabel } = summary
  const tone = contextUsageTone(percent)
  // One known number is enough to show the pair, and the other then appears as a dash. With 50,000
  // tokens used and no known maximum, the tooltip ends in "50K / –".
  const hasTokens = summary.usedTokens !== undefined || summary.maxTokens !== undefined
  return (
    <IconButton
      data-tone={tone}
      className={`quorvane-context-indicator ${isOpen ? 'quorvane-context-indicator--open' : ''}`}
      label={isOpen ? t('Hide context details') : t('Show context details')}
      isActive={isOpen}
      tooltipPlacement="top"
      tooltipDelay={150}
      preventFocusOnPress
      tooltip={
        <>
          <b className="font-semibold">{headline}</b>
          {hasTokens && ` · ${usedLabel} / ${maxLabel}`}
        </>
      }
      onPress={onToggle}
    >
      <ThreadDockProgressRing
        className="quorvane-context-indicator__ring"
        showZeroProgress
        percent={percent}
        strokeWidth={1.5}
        progressStroke={STROKES[tone]}
      />
      <span className="sr-only">{`${headline}: ${detail}`}</span>
    </IconButton>
  )
}

/**
 * Needs only the percentage, not a whole summary. Without one the tone is neutral, but the ring
 * still receives undefined rather than 0.
 */
export function ContextPercentIndicator({ percent }: { percent?: number | undefined }) {
  const tone = contextUsageTone(percent)
  return (
    <ThreadDockProgressRing
      data-context-ring
      data-tone={tone}
      showZeroProgress
      size={18}
      radius={22 / 3}
      strokeWidth={7 / 6}
      percent={percent}
      progressStroke={STROKES[tone]}
    />
  )
}
