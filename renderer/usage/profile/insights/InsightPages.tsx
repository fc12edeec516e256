/*
 * Splits a list of insights into pages of six and shows one page with buttons to turn. The page
 * number is not stored alone but together with the content key it was chosen for, so a new key
 * leads back to the first page without an effect. Turning also records a direction, which selects
 * the animation class of the grid. The grid is keyed by page number, so React mounts it anew and
 * the animation runs on each turn.
 */
import { ChevronLeft, ChevronRight } from 'lucide-react'
import { useState } from 'react'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { t } from '../../../frame/text/t.ts'
import { useActiveLocale } from '../../../frame/text/useActiveLocale.ts'
import { ContentSurface } from '../../../shell/frame/ContentSurface.tsx'
import { renderInsightContent } from '../../insightContent.tsx'
import type { UsageInsight } from '../../statistics/insights/usageInsight.ts'
import { ToneChip } from './ToneChip.tsx'

const PAGE_SIZE = 6
/**
 * With more pages than this, the dots are left out and only the "1 / 9" counter shows the
 * position.
 */
const MOST_DOTS = 8

/**
 * The page last turned to. The motion becomes the end of a CSS class name, so its two values must
 * match the style sheet.
 */
type Page = { contentKey: string; index: number; motion: 'from-left' | 'from-right' }

export function InsightPages({
  insights,
  contentKey,
}: {
  insights: readonly UsageInsight[]
  contentKey: string
}) {
  const locale = useActiveLocale()
  const [turned, setTurned] = useState<Page>()
  // 14 insights give 3 pages, the last holding 2 of them. The minimum of 1 keeps the index
  // calculation below from going negative for an empty list.
  const pages = Math.max(1, Math.ceil(insights.length / PAGE_SIZE))
  // A page chosen for other content is ignored, not erased. Until the user turns a page of the new
  // content, there is also no motion class.
  const current = turned?.contentKey === contentKey ? turned : undefined
  // The list can get shorter under the same key, so the index is limited to the last page that
  // exists.
  const index = Math.min(current?.index ?? 0, pages - 1)
  // This return must stay below the hooks, which React needs to be called in the same order on
  // each render.
  if (insights.length === 0) return null

  function turnTo(next: number): void {
    // Leaves the state alone for a page that is already shown or out of range.
    if (next === index || next < 0 || next >= pages) return
    setTurned({ contentKey, index: next, motion: next > index ? 'from-right' : 'from-left' })
  }

  return (
    <div className="flex flex-col gap-2">
      {pages > 1 && (
        <div className="flex items-center gap-3">
          <span aria-live="polite" className="text-xs text-muted tabular-nums">
            {index + 1} / {pages}
          </span>
          {pages <= MOST_DOTS && (
            <span aria-hidden className="flex items-center gap-1">
              {Array.from({ length: pages }, (_, page) => (
                <span
                  key={page}
                  className={`h-1 rounded-full ${page === index ? 'w-3 bg-foreground' : 'w-1 bg-foreground/30'}`}
                />
              ))}
            </span>
          )}
          <span className="ml-auto flex">
            <IconButton
              size="sm"
              label={t('Previous insights')}
              isDisabled={index === 0}
              onPress={() => turnTo(index - 1)}
            >
              <ChevronLeft aria-hidden />
            </IconButton>
            <IconButton
              size="sm"
              label={t('Next insights')}
              isDisabled={index === pages - 1}
              onPress={() => turnTo(index + 1)}
            >
              <ChevronRight aria-hidden />
            </IconButton>
          </span>
        </div>
      )}
      <div
        key={index}
        className={`grid gap-2 @min-[640px]:grid-cols-2 ${current ? `quorvane-tab-panel-${current.motion}` : ''}`}
      >
        {insights.slice(index * PAGE_SIZE, (index + 1) * PAGE_SIZE).map((insight) => {
          const { icon, badge, content } = renderInsightContent(insight, {
            locale,
            iconClass: 'size-4 shrink-0 text-warning',
          })
          return (
            <ContentSurface
              key={insight.id}
              variant="row"
              data-profile-insight={insight.id}
              className="flex min-w-0 items-center gap-2.5 px-3 py-2 text-sm"
            >
              {icon}
              <span className="min-w-0 flex-1 text-muted">{content}</span>
              <ToneChip {...badge} />
            </ContentSurface>
          )
        })}
      </div>
    </div>
  )
}
