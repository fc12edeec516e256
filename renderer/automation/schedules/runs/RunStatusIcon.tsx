/*
 * Gives each run status a label and an icon. The labels are exported, so that lists and dialogs
 * can show the same words beside or instead of the icon.
 */
import { Check, CircleSlash, CircleX, Hourglass } from 'lucide-react'
import type { ScheduleRunStatus } from '../../../contracts/records/automation/schedule.ts'
import { PixelLoader } from '../../../frame/controls/PixelLoader.tsx'
import { msg, t } from '../../../frame/text/t.ts'

/**
 * The satisfies clause makes a status without a label a type error. The messages are only declared
 * here; t translates them at render.
 */
export const SCHEDULE_RUN_STATUS_LABELS = {
  running: msg('Running'),
  'waiting-for-approval': msg('Waiting for approval'),
  succeeded: msg('Succeeded'),
  failed: msg('Failed'),
  cancelled: msg('Cancelled'),
  skipped: msg('Skipped'),
  interrupted: msg('Interrupted'),
} satisfies Record<ScheduleRunStatus, unknown>

const ICONS = {
  running: <PixelLoader className="text-accent" />,
  'waiting-for-approval': <Hourglass className="size-3.5 text-warning" />,
  succeeded: <Check className="size-3.5 text-success" />,
  failed: <CircleX className="size-3.5 text-danger" />,
  cancelled: <CircleSlash className="size-3.5 text-muted" />,
  skipped: <CircleSlash className="size-3.5 text-muted" />,
  interrupted: <CircleSlash className="size-3.5 text-muted" />,
}

/**
 * The icon itself carries no text, so the wrapper has the role of an image and names the status
 * for screen readers and in the tooltip.
 */
export function RunStatusIcon({ status }: { status: ScheduleRunStatus }) {
  const label = t(SCHEDULE_RUN_STATUS_LABELS[status])
  return (
    <span role="img" aria-label={label} title={label} className="inline-flex shrink-0">
      {ICONS[status]}
    </span>
  )
}
