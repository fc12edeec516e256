import type { LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { t } from '../../frame/text/t.ts'
import { InlineMarkdown } from '../../timeline/markdown/InlineMarkdown.tsx'
import { isLongSummary } from './requestReaders.ts'

type Props = {
  icon: LucideIcon
  iconClassName?: string
  summary: string
  /** The summary may be all that tells of a command, which stands as it would run. */
  isSummaryLiteral?: boolean
  lead?: string
  details?: ReactNode
  /** The answers. They stay in sight however long the details are. */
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
  return (
    <>
      <div className="flex gap-2">
        <Icon aria-hidden className={`mt-0.5 size-4 shrink-0 ${iconClassName}`} />
        <div className="flex min-w-0 flex-1 flex-col gap-1">
          {summary && !isLong && (
            <p className="text-sm font-semibold wrap-anywhere">
              <InlineMarkdown text={summary} />
            </p>
          )}
          {lead && <p className="text-muted">{lead}</p>}
          {(isLong || details) && (
            <div
              role="region"
              aria-label={t('Details of the request')}
              tabIndex={0}
              className="flex max-h-[min(12rem,25vh)] flex-col gap-1.5 overflow-y-auto overscroll-contain rounded-sm outline-focus *:shrink-0 focus-visible:outline-2"
            >
              {isLong && (
                <p className="font-semibold wrap-anywhere whitespace-pre-wrap">
                  {isSummaryLiteral ? summary : <InlineMarkdown text={summary} />}
                </p>
              )}
              {details}
            </div>
          )}
        </div>
      </div>
      {children}
    </>
  )
}
