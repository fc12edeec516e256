/*
 * Renders when a schedule runs: the repeat mode, the fields that this mode needs, and the next
 * run. `repeatMode` decides which rows appear. They send partial changes to the caller, which
 * computes `preview` from the new draft and passes it back in. A change of mode writes
 * `repeatMode` alone, so values entered for one mode are still there on return, though the hourly
 * and time-of-day rows share `time`.
 */
import { Input } from '@heroui/react/input'
import { ToggleButton } from '@heroui/react/toggle-button'
import { Select } from '../../../frame/controls/select/Select.tsx'
import { useTextMemo } from '../../../frame/text/memo.ts'
import { msg, t } from '../../../frame/text/t.ts'
import { useActiveLocale } from '../../../frame/text/useActiveLocale.ts'
import {
  deviceTimeZone,
  formatDateTime,
  formatTimeOfDay,
  inWeekOrder,
  weekdayShortNames,
} from '../localTime.ts'
import { CRON_MAX_LENGTH, type NextRunPreview } from '../previewNextRun.ts'
import { daysForRepeatMode, DEVICE_LOCAL, type ScheduleDraft } from '../scheduleDraft.ts'
import {
  NumberFieldWithSuffix,
  ScheduleEditorSection,
  ScheduleFieldRow,
  SelectRow,
  type DraftProps,
} from './fields.tsx'

/**
 * Two-digit strings, because they are joined into ids such as "09:15" that must equal the stored
 * `time` exactly.
 */
const QUARTERS = ['00', '15', '30', '45']

export function ScheduleRecurrenceSection({ preview, ...props }: DraftProps & { preview: NextRunPreview }) {
  // Days are shown for weekly and custom only. The time zone is left out for hourly, interval and
  // once, and offered for the other modes, including cron.
  const { repeatMode } = props.draft
  return (
    <ScheduleEditorSection title={t('When it runs')}>
      <SelectRow
        label={t('Repeat')}
        options={[
          { id: 'hourly', label: t('Hourly') },
          { id: 'interval', label: t('At an interval') },
          { id: 'daily', label: t('Daily') },
          { id: 'weekdays', label: t('Weekdays') },
          { id: 'weekly', label: t('Weekly') },
          { id: 'custom', label: t('On chosen days') },
          { id: 'cron', label: t('Cron') },
          { id: 'once', label: t('Once') },
        ]}
        value={repeatMode}
        onChange={(id) => props.onChange({ repeatMode: id })}
      />
      {(repeatMode === 'weekly' || repeatMode === 'custom') && <DaysRow {...props} />}
      <TimeRow {...props} />
      {!['hourly', 'interval', 'once'].includes(repeatMode) && <TimeZoneRow {...props} />}
      <ScheduleFieldRow label={t('Next run')}>
        <output
          aria-label={t('Next run')}
          className={preview.recurrenceIsValid ? 'text-muted' : 'text-danger'}
        >
          {previewText(preview, props.draft)}
        </output>
      </ScheduleFieldRow>
    </ScheduleEditorSection>
  )
}

/**
 * The order of the checks matters: a known time comes first, then the note that the desktop will
 * calculate it, and only then does validity decide between "no run" and an error. The caller
 * colours the text by `recurrenceIsValid` alone.
 */
function previewText(
  { nextRunAt, nextRunIsDesktopCalculated, recurrenceIsValid }: NextRunPreview,
  { repeatMode }: ScheduleDraft,
): string {
  if (nextRunAt) return formatDateTime(nextRunAt)
  if (nextRunIsDesktopCalculated) return t('The desktop calculates it when you save.')
  if (recurrenceIsValid) return t('No run is scheduled.')
  return repeatMode === 'cron'
    ? t("This expression isn't valid, or never matches a date.")
    : t("This schedule isn't valid.")
}

/**
 * The selected days come from `daysForRepeatMode` and not straight from the draft, and `toggle`
 * builds its change from that same list, so a click acts on what the user sees.
 */
function DaysRow({ draft, onChange }: DraftProps) {
  const days = daysForRepeatMode(draft)
  const locale = useActiveLocale()
  const names = weekdayShortNames(locale)
  function toggle(day: number): void {
    // Weekly holds a single day: pressing day 3 gives [3], and pressing it again gives [3] once
    // more, so a click can't leave the week without a day.
    if (draft.repeatMode === 'weekly') return onChange({ days: [day] })
    // Custom adds or removes one day and keeps the numbers ascending. From [1, 3], pressing 2
    // gives [1, 2, 3] and pressing 3 gives [1]. Removing the last day gives an empty list.
    onChange({
      days: days.includes(day) ? days.filter((other) => other !== day) : [...days, day].sort((a, b) => a - b),
    })
  }
  // Only the display order follows the locale. `day` stays the index into `names`, and this index
  // is what the draft stores.
  return (
    <div role="group" aria-label={t('Days')} className="flex gap-1">
      {inWeekOrder([...names.keys()], locale).map((day) => (
        <ToggleButton
          key={day}
          className="min-w-0 flex-1 px-0 not-data-selected:font-normal not-data-selected:text-muted"
          isSelected={days.includes(day)}
          onChange={() => toggle(day)}
        >
          {names[day]}
        </ToggleButton>
      ))}
    </div>
  )
}

/**
 * Chooses the input that fits the mode. Daily, weekdays, weekly and custom share the default
 * branch, so a new mode also gets the time of day unless it has its own case.
 */
function TimeRow({ draft, onChange }: DraftProps) {
  switch (draft.repeatMode) {
    // A `datetime-local` input gives a local date and time without a zone, and an empty string
    // while any part is missing.
    case 'once':
      return (
        <ScheduleFieldRow label={t('Date and time')}>
          <Input
            fullWidth
            type="datetime-local"
            aria-label={t('Date and time')}
            value={draft.runAt}
            onChange={(event) => onChange({ runAt: event.target.value })}
          />
        </ScheduleFieldRow>
      )
    // The count stays text, as in the other number fields. The unit select ignores an empty
    // choice, so that the draft keeps its former unit.
    case 'interval':
      return (
        <ScheduleFieldRow label={t('Every')}>
          <NumberFieldWithSuffix
            label={t('Every')}
            min={1}
            max={999}
            value={draft.intervalEvery}
            onChange={(intervalEvery) => onChange({ intervalEvery })}
          />
          <Select
            aria-label={t('Unit')}
            className="flex-1"
            options={[
              { id: 'minutes', label: t(msg('minutes', 'stands after a field with the number')) },
              { id: 'hours', label: t(msg('hours', 'stands after a field with the number')) },
              { id: 'days', label: t(msg('days', 'stands after a field with the number')) },
            ]}
            value={draft.intervalUnit}
            onChange={(id) => id && onChange({ intervalUnit: id as ScheduleDraft['intervalUnit'] })}
          />
        </ScheduleFieldRow>
      )
    case 'cron':
      return (
        <ScheduleFieldRow
          label={t('Cron expression')}
          description={t('Minute, hour, day, month and weekday, in numbers.')}
        >
          <Input
            fullWidth
            aria-label={t('Cron expression')}
            placeholder="0 9 * * 1-5"
            maxLength={CRON_MAX_LENGTH}
            spellCheck={false}
            autoCapitalize="off"
            className="font-mono"
            value={draft.cronExpression}
            onChange={(event) => onChange({ cronExpression: event.target.value })}
          />
        </ScheduleFieldRow>
      )
    // Only the minutes of `time` count here. "14:30" gives "30" and selects the option "00:30".
    // Choosing an option stores hour 00, which a later switch to daily then shows. Minutes outside
    // the list, such as "07", match no option and appear as the placeholder.
    case 'hourly': {
      const minutes = draft.time.slice(3)
      return (
        <SelectRow
          label={t('Minute')}
          options={QUARTERS.map((quarter) => ({ id: `00:${quarter}`, label: minuteLabel(quarter) }))}
          value={`00:${minutes}`}
          placeholder={minuteLabel(minutes)}
          onChange={(time) => onChange({ time })}
        />
      )
    }
    default:
      return <TimeOfDayRow draft={draft} onChange={onChange} />
  }
}

/**
 * `Number` drops the leading zero, so "05" reads as 5. Zero has its own text.
 */
function minuteLabel(minutes: string): string {
  const minute = Number(minutes)
  return minute === 0
    ? t('On the hour')
    : t('{minute, plural, one {# minute past the hour} other {# minutes past the hour}}', { minute })
}

/**
 * Offers 24 × 4 = 96 times. The hours are padded because an id of "9:00" wouldn't match a stored
 * "09:00".
 */
function TimeOfDayRow({ draft, onChange }: DraftProps) {
  const options = useTextMemo(() => {
    const hours = Array.from({ length: 24 }, (_, hour) => String(hour).padStart(2, '0'))
    return hours
      .flatMap((hour) => QUARTERS.map((quarter) => `${hour}:${quarter}`))
      .map((id) => ({ id, label: formatTimeOfDay(id) }))
  }, [])
  // The list offers times in steps of 15 minutes. Any other stored time is shown as the placeholder.
  return (
    <SelectRow
      label={t('Time')}
      options={options}
      value={draft.time}
      placeholder={formatTimeOfDay(draft.time)}
      onChange={(time) => onChange({ time })}
    />
  )
}

function TimeZoneRow({ draft, onChange }: DraftProps) {
  // A cron draft that follows the device shows the name of the device's zone instead of "Local
  // time of the desktop". This changes the display only: the draft keeps `DEVICE_LOCAL` until the
  // user picks a zone.
  const value =
    draft.repeatMode === 'cron' && draft.timeZone === DEVICE_LOCAL ? deviceTimeZone() : draft.timeZone
  const options = useTextMemo(() => {
    // The current value goes in first, so that it has an option even if the browser doesn't list
    // it. The set drops duplicates and keeps the order of insertion: a value of 'UTC' appears
    // once, at the top. Labels replace underscores, as in "America/New York", while the id keeps
    // them.
    const zones = new Set([value, deviceTimeZone(), 'UTC', ...Intl.supportedValuesOf('timeZone')])
    return [...zones].map((id) => ({
      id,
      label: id === DEVICE_LOCAL ? t('Local time of the desktop') : id.replaceAll('_', ' '),
    }))
  }, [value])
  return (
    <SelectRow
      label={t('Time zone')}
      options={options}
      value={value}
      onChange={(timeZone) => onChange({ timeZone })}
    />
  )
}
