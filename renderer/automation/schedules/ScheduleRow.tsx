/*
 * Renders one schedule as a list item: a status dot, its name, recurrence and next run, a note if
 * the last run went wrong, and its action buttons. The row changes nothing itself but passes the
 * schedule to callbacks from its parent, and shows the outcome when new props arrive. Running and
 * pausing go through send, which marks the pressed button as pending until the callback settles.
 * The other actions are called directly and show no pending state.
 */
import { History, Pause, Pencil, Play, Trash2, Zap } from 'lucide-react'
import { useState } from 'react'
import type { Schedule } from '../../contracts/records/automation/schedule.ts'
import { FormError } from '../../frame/controls/FormError.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { t } from '../../frame/text/t.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { isScheduleLive } from './liveness.ts'
import { formatNextRun, formatScheduleRecurrence } from './scheduleLabels.ts'

/**
 * The result is unknown because a callback may return a promise or nothing. Only send looks at it,
 * to learn when the action has ended.
 */
export type ScheduleRowActions = Record<
  'onShowRuns' | 'onRunNow' | 'onToggleEnabled' | 'onEdit' | 'onDelete',
  (schedule: Schedule) => unknown
>

/**
 * Hides the buttons by opacity alone, so they keep their space and can still get keyboard focus,
 * which reveals them. Touch screens can't hover, so coarse pointers always see them. The hover and
 * focus variants depend on the "group" class of the row.
 */
const ON_HOVER = 'opacity-0 group-focus-within:opacity-100 group-hover:opacity-100 pointer-coarse:opacity-100'

/**
 * When isReadOnly is true, only the run history is offered.
 */
type Props = ScheduleRowActions & { schedule: Schedule; isReadOnly: boolean }

export function ScheduleRow({ schedule, isReadOnly, ...actions }: Props) {
  const { name, enabled, lastStatus, lastError } = schedule
  const isCompact = useCompactLayout()
  const isLive = isScheduleLive(schedule)
  // The action whose button shows as pending, or undefined if there is none.
  const [pending, setPending] = useState<keyof ScheduleRowActions>()
  /** Shows a pending state, because a distant host may answer slowly and the user would press again. */
  const send = (action: keyof ScheduleRowActions) => () => {
    setPending(action)
    // Promise.resolve also accepts a callback that returns no promise. The pending state is
    // cleared after a rejection too, so the button can be pressed again.
    void Promise.resolve(actions[action](schedule)).finally(() => setPending(undefined))
  }
  return (
    <div
      role="listitem"
      aria-label={name}
      className={`group flex gap-x-3 px-3 ${isCompact ? 'flex-col pt-2.5' : 'items-center py-2.5'}`}
    >
      <div className="flex min-w-0 flex-1 gap-2.5">
        <span aria-hidden className={`mt-1.5 size-2 shrink-0 rounded-full ${dotColor(schedule)}`} />
        <div className="flex min-w-0 flex-col gap-0.5">
          <p title={name} className="truncate text-sm font-medium">
            {name}
          </p>
          <p className="text-xs text-muted">
            {formatScheduleRecurrence(schedule.recurrence)} · {formatNextRun(schedule)}
          </p>
          {lastStatus === 'failed' && <FormError text={lastError} />}
          {lastStatus === 'interrupted' && (
            <p className="text-xs text-muted">{t("The last run didn't finish.")}</p>
          )}
        </div>
      </div>
      <div className={`flex shrink-0 justify-end ${isCompact || isLive ? '' : ON_HOVER}`}>
        <IconButton label={t('Run history')} onPress={() => actions.onShowRuns(schedule)}>
          <History />
        </IconButton>
        {!isReadOnly && (
          <>
            <IconButton
              label={t('Run now')}
              isDisabled={isLive}
              isPending={pending === 'onRunNow'}
              onPress={send('onRunNow')}
            >
              {isLive ? <PixelLoader /> : <Zap />}
            </IconButton>
            <IconButton
              label={enabled ? t('Pause') : t('Resume')}
              isPending={pending === 'onToggleEnabled'}
              onPress={send('onToggleEnabled')}
            >
              {enabled ? <Pause /> : <Play />}
            </IconButton>
            <IconButton label={t('Edit')} onPress={() => actions.onEdit(schedule)}>
              <Pencil />
            </IconButton>
            <IconButton label={t('Delete')} onPress={() => actions.onDelete(schedule)}>
              <Trash2 />
            </IconButton>
          </>
        )}
      </div>
    </div>
  )
}

/**
 * The last run takes precedence over whether the schedule is enabled, so a paused schedule whose
 * last run failed still gets the danger color. A run that waits for approval counts as danger as
 * well, because it needs the user.
 */
function dotColor({ lastStatus, enabled }: Schedule): string {
  if (lastStatus === 'failed' || lastStatus === 'interrupted' || lastStatus === 'waiting-for-approval')
    return 'bg-danger'
  if (lastStatus === 'running') return 'bg-accent'
  // Reached when the last run needs no attention and isn't running. With lastStatus 'succeeded',
  // an enabled schedule gets bg-success and a paused one bg-muted.
  return enabled ? 'bg-success' : 'bg-muted'
}
