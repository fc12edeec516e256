import { Clock } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { PrCheck, PrSource } from '../../contracts/records/git/pullRequest.ts'
import { CI_TONE_CLASSES, CiCheckStatusLabel } from '../../forge/pull-requests/parts/CiCheckStatus.tsx'
import { Button } from '../../frame/controls/Button.tsx'
import { ResponsiveMenuSurface } from '../../frame/controls/ResponsiveMenuSurface.tsx'
import { useResponsiveMenuMode } from '../../frame/controls/useResponsiveMenuMode.ts'
import { t } from '../../frame/text/t.ts'
import { openExternalWithToast } from '../../runtime/values/links.ts'
import {
  type CiCheckSummary,
  orderCiChecksForDisplay,
  summarizeCiChecks,
} from '../../state/git/pullRequests/ciChecks.ts'
import { endTimeText, type PrCheckEstimate, remainingTimeText } from './estimateChecks.ts'
import { usePrCheckEstimate } from './usePrCheckEstimate.ts'

type Props = { checks: readonly PrCheck[]; projectId: string; source?: PrSource | undefined }

const HOVER_MS = 150

/** The progress of the checks as a small ring. Hovering over it lists them all. */
export function PrChecksSummary({ checks, projectId, source }: Props) {
  const summary = summarizeCiChecks(checks)
  const { estimate } = usePrCheckEstimate(projectId, checks, source)
  const { mobile } = useResponsiveMenuMode()
  const { isOpen, setOpen, hover } = useHoverOpen(!mobile)
  const shown = estimate && !estimate.overdue ? estimate : undefined
  return (
    <span {...hover} className="inline-flex">
      <ResponsiveMenuSurface
        opensOnHover
        isOpen={isOpen}
        onOpenChange={setOpen}
        label={t('Checks')}
        contentClassName="w-72"
        trigger={
          <Button
            size="sm"
            variant="ghost"
            aria-label={triggerLabel(summary, shown)}
            className="h-6 gap-1 px-1.5 text-xs tabular-nums"
            {...(mobile && { onPress: () => setOpen(true) })}
          >
            <ProgressRing summary={summary} />
            {shown && <span>~{remainingTimeText(shown)}</span>}
          </Button>
        }
      >
        <div {...hover} className={`flex flex-col gap-2 ${mobile ? 'px-4 pb-4' : ''}`}>
          <ChecksHead summary={summary} />
          {summary.active > 0 && estimate && (
            <p
              className={`flex items-center gap-1.5 text-xs ${estimate.overdue ? 'text-warning' : 'text-muted'}`}
            >
              <Clock aria-hidden className="size-3.5" />
              {estimate.overdue
                ? t('The checks are taking longer than usual.')
                : t('Done at about {time}, in {remaining}', {
                    time: endTimeText(estimate),
                    remaining: remainingTimeText(estimate),
                  })}
            </p>
          )}
          {checks.length === 0 ? (
            <p className="text-sm text-muted">{t('No checks are reported.')}</p>
          ) : (
            <ul className="flex max-h-[min(18rem,55vh)] flex-col gap-1 overflow-y-auto">
              {orderCiChecksForDisplay(checks).map((check, index) => (
                <PrCheckRow key={`${check.name}-${index}`} check={check} />
              ))}
            </ul>
          )}
        </div>
      </ResponsiveMenuSurface>
    </span>
  )
}

/**
 * Opens the menu on hover. Disabled for sheets: browsers also send mouse events after a touch, which would
 * reopen a sheet that was just closed.
 */
function useHoverOpen(isEnabled: boolean) {
  const [isOpen, setIsOpen] = useState(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  function setOpen(next: boolean): void {
    clearTimeout(timer.current)
    setIsOpen(next)
  }
  const later =
    (next: boolean) =>
    ({ pointerType }: { pointerType: string }) => {
      clearTimeout(timer.current)
      if (pointerType === 'mouse') timer.current = setTimeout(setIsOpen, HOVER_MS, next)
    }
  const hover = isEnabled ? { onPointerEnter: later(true), onPointerLeave: later(false) } : {}
  return { isOpen, setOpen, hover }
}

function triggerLabel(
  { total, relevantTotal, skipped, passed, failed, active }: CiCheckSummary,
  estimate?: PrCheckEstimate,
) {
  if (total === 0) return t('No checks')
  if (relevantTotal === 0)
    return t('{skipped, plural, one {# check skipped} other {# checks skipped}}', { skipped })
  const counts = { passed, total: relevantTotal }
  if (active > 0 && estimate)
    return t('{passed} of {total} checks passed, done at about {time}', {
      ...counts,
      time: endTimeText(estimate),
    })
  if (failed > 0) return t('{passed} of {total} checks passed, {failed} failed', { ...counts, failed })
  return t('{passed} of {total} checks passed', counts)
}

function ChecksHead({ summary }: { summary: CiCheckSummary }) {
  const { total, relevantTotal, passed, failed, skipped, progress, tone } = summary
  return (
    <p className="flex items-center gap-1.5 text-sm tabular-nums">
      <span aria-hidden className={`size-2 rounded-full bg-current ${CI_TONE_CLASSES[tone]}`} />
      <span className="font-medium">{t('Checks')}</span>
      {relevantTotal > 0 && (
        <span>
          {passed}/{relevantTotal}
        </span>
      )}
      {failed > 0 && <span className="text-danger">· {t('{failed} failed', { failed })}</span>}
      {skipped > 0 && <span className="text-muted">· {t('{skipped} skipped', { skipped })}</span>}
      {total > 0 && progress !== null && (
        <span className={`ml-auto text-xs ${CI_TONE_CLASSES[tone]}`}>{Math.round(progress * 100)}%</span>
      )}
    </p>
  )
}

function PrCheckRow({ check }: { check: PrCheck }) {
  return (
    <li className="flex min-h-6 items-center gap-2 text-sm">
      {check.url ? (
        <button
          type="button"
          title={check.name}
          className="min-w-0 flex-1 truncate text-left hover:underline"
          onClick={() => openExternalWithToast(check.url)}
        >
          {check.name}
        </button>
      ) : (
        <span className="min-w-0 flex-1 truncate">{check.name}</span>
      )}
      <CiCheckStatusLabel check={check} />
    </li>
  )
}

const CIRCUMFERENCE = 2 * Math.PI * 6

function ProgressRing({ summary: { progress, tone } }: { summary: CiCheckSummary }) {
  return (
    <svg aria-hidden viewBox="0 0 16 16" className={`size-4 -rotate-90 ${CI_TONE_CLASSES[tone]}`}>
      <circle cx="8" cy="8" r="6" fill="none" stroke="currentColor" strokeWidth="2" opacity="0.25" />
      <circle
        cx="8"
        cy="8"
        r="6"
        fill="none"
        stroke="currentColor"
        strokeWidth="2"
        strokeDasharray={`${CIRCUMFERENCE * (progress ?? 0)} ${CIRCUMFERENCE}`}
      />
    </svg>
  )
}
