import type { LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { AreaToAllow } from '../../frame/controls/AreaToAllow.tsx'
import { CodeToAllow } from '../../frame/controls/CodeToAllow.tsx'
import { t } from '../../frame/text/t.ts'
import { InlineMarkdown } from '../../timeline/markdown/InlineMarkdown.tsx'
import { isLongSummary } from './requestReaders.ts'

type Props = {
  icon: LucideIcon
  iconClassName?: string
  summary: string
  /**
   * Shows the summary literally instead of as Markdown. It may be a command, and must appear as it would run.
   */
  isSummaryLiteral?: boolean
  lead?: string | undefined
  details?: ReactNode
  /** The controls to answer the request, which stay visible however long the details are. */
  children?: ReactNode
}

export function RequestBlock({
  icon: Icon,
  iconClassName = 'text-muted',
  summary,
  isSummaryLiteral = false,
  lead,
  details,
  children,
}: Props) {
  const isLong = isLongSummary(summary)
  const shown = isSummaryLiteral ? <CodeToAllow text={summary} /> : <InlineMarkdown text={summary} />
  return (
    <>
      <div className="flex gap-2">
        <Icon aria-hidden className={`mt-0.5 size-4 shrink-0 ${iconClassName}`} />
        <div className="flex min-w-0 flex-1 flex-col gap-1">
          {summary && !isLong && <p className="text-sm font-semibold wrap-anywhere">{shown}</p>}
          {lead && <p className="text-muted">{lead}</p>}
          {(isLong || details) && (
            <AreaToAllow label={t('Request details')} className="max-h-[min(12rem,25vh)]">
              {isLong && <p className="font-semibold wrap-anywhere whitespace-pre-wrap">{shown}</p>}
              {details}
            </AreaToAllow>
          )}
        </div>
      </div>
      {children}
    </>
  )
}
