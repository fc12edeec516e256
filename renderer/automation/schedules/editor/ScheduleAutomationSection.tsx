/*
 * Renders the part of the schedule form that chooses between a new thread for each run and a
 * heartbeat on one existing thread, with the limits, retries and completion check behind a button
 * that opens them. The caller owns the draft: a control sends a partial change through `onChange`
 * and shows the new value once the next `draft` prop arrives. The one piece of local state is
 * whether the limits are open. Number fields keep their raw text in the draft, and the dialog
 * decides from the whole draft whether it can be saved.
 */
import { ChevronRight } from 'lucide-react'
import { useState } from 'react'
import { flushSync } from 'react-dom'
import type { SelectOption } from '../../../frame/controls/select/selectOption.ts'
import { TextArea } from '../../../frame/controls/TextArea.tsx'
import { msg, t } from '../../../frame/text/t.ts'
import type { ScheduleDraft } from '../scheduleDraft.ts'
import { NumberRow, ScheduleEditorSection, SelectRow, SwitchRow, type DraftProps } from './fields.tsx'

/**
 * `targets` is taken out of the props so that the rest can be handed on unchanged to `Limits` and
 * `CompletionCheck`, which take plain `DraftProps`.
 */
export function ScheduleAutomationSection({
  targets,
  ...props
}: DraftProps & { targets: readonly SelectOption[] }) {
  const { draft, onChange } = props
  const targetId = draft.heartbeatTargetThreadId
  const isHeartbeat = draft.automationMode === 'heartbeat'
  // Read on the first render only: open for a stored schedule or a draft that is already a
  // heartbeat, closed for a new draft with a thread per run. A later change of mode doesn't open
  // it, so the completion check stays hidden until the user opens the limits.
  const [showsLimits, setShowsLimits] = useState(draft.id !== undefined || isHeartbeat)
  const isEligible = targets.some(({ id }) => id === targetId)
  // Keeps a chosen thread in the list after it has dropped out of `targets`, so that the select
  // still has an option for its value. With targets a and b and a chosen c, the list has three
  // options. The extra one doesn't make c valid, because the dialog's `problemOf` checks `targets`
  // and not this list.
  const options =
    targetId && !isEligible ? [...targets, { id: targetId, label: t('Unavailable thread') }] : targets

  // Sends the mode and, if needed, the thread as a single change. A thread that is still eligible
  // is kept, otherwise the first target is taken, or an empty id if there is none. Going back to
  // new threads leaves the id in the draft, so that a second switch to heartbeat finds it again.
  function chooseMode(automationMode: ScheduleDraft['automationMode']): void {
    const needsTarget = automationMode === 'heartbeat' && !isEligible
    onChange({ automationMode, ...(needsTarget && { heartbeatTargetThreadId: targets[0]?.id ?? '' }) })
  }

  return (
    <ScheduleEditorSection
      title={t('Automation')}
      description={
        isHeartbeat
          ? t('The agent returns to the same conversation and remembers it.')
          : t("Runs don't know about each other. A run that needs your answer ends there.")
      }
    >
      <SelectRow
        label={t('Run mode')}
        description={
          isHeartbeat ? t('Every run continues the same thread.') : t('Every run starts a new thread.')
        }
        options={[
          { id: 'new-thread', label: t('New thread') },
          { id: 'heartbeat', label: t('Heartbeat') },
        ]}
        value={draft.automationMode}
        onChange={chooseMode}
      />
      {isHeartbeat &&
        (options.length > 0 ? (
          <SelectRow
            label={t('Thread')}
            description={t('A chat in this project with this agent.')}
            options={options}
            value={targetId}
            onChange={(heartbeatTargetThreadId) => onChange({ heartbeatTargetThreadId })}
          />
        ) : (
          <p className="text-xs text-danger">
            {t('No thread can receive heartbeats: this project has no chat with this agent.')}
          </p>
        ))}
      <button
        type="button"
        aria-expanded={showsLimits}
        className="flex h-control items-center gap-1 self-start rounded-md pr-2 font-medium outline-focus focus-visible:outline-2"
        onClick={({ currentTarget }) => {
          // `flushSync` renders the limits before the next statement runs, so that the form
          // already has its new height when it scrolls. `showsLimits` in this handler keeps its
          // value from before the click, which is why `!showsLimits` below means that the limits
          // were just opened.
          flushSync(() => setShowsLimits(!showsLimits))
          // Scroll to the limits that the button has just shown. They would be out of view, because the
          // button is the form's last line.
          if (!showsLimits) currentTarget.scrollIntoView({ block: 'start' })
        }}
      >
        <ChevronRight
          aria-hidden
          className={`size-4 text-muted transition-transform ${showsLimits ? 'rotate-90' : ''}`}
        />
        {t('Limits and retries')}
      </button>
      {showsLimits && <Limits {...props} />}
      {showsLimits && isHeartbeat && <CompletionCheck {...props} />}
    </ScheduleEditorSection>
  )
}

/**
 * `retryKind` decides which retry fields appear: none, attempts with one delay, or attempts with a
 * first and a maximum delay. Hidden fields keep their text in the draft, so going from fixed to
 * doubling and back shows the earlier delay again.
 */
function Limits({ draft, onChange }: DraftProps) {
  // Ties a `NumberRow` to one draft field. The template type stands for four names:
  // `retryMaxAttempts`, `retryDelaySeconds`, `retryInitialDelaySeconds` and
  // `retryMaxDelaySeconds`. A field added to this union must hold text, because `NumberRow` takes
  // and reports strings.
  const bound = (
    field:
      | `retry${'MaxAttempts' | `${'' | 'Initial' | 'Max'}DelaySeconds`}`
      | 'maxRuntimeMinutes'
      | 'maxIterations',
  ) => ({
    value: draft[field],
    // The text is stored without parsing. It can be empty, or the '?' that `NumberFieldWithSuffix`
    // reports for input the browser can't read, so code that uses the draft can't assume a number.
    onChange: (text: string) => onChange({ [field]: text }),
  })
  // Shared by the three delay fields, so that they keep the same range. If it changes, the
  // dialog's `retry` message, which names 1 to 3600 seconds, must change too.
  const delay = { min: 1, max: 3600, suffix: t(msg('seconds', 'stands after a field with the number')) }
  return (
    <>
      <NumberRow
        label={t('Time limit')}
        description={t('A run that takes longer is stopped.')}
        min={1}
        max={1440}
        step="any"
        suffix={t(msg('minutes', 'stands after a field with the number'))}
        {...bound('maxRuntimeMinutes')}
      />
      <SelectRow
        label={t('Missed runs')}
        description={t('When the desktop was off, or the previous run is still in progress.')}
        options={[
          { id: 'skip', label: t('Skip them') },
          { id: 'coalesce', label: t('Run once for all of them') },
          { id: 'run-latest', label: t('Run the latest, skip the rest') },
        ]}
        value={draft.misfirePolicy}
        onChange={(misfirePolicy) => onChange({ misfirePolicy })}
      />
      <SelectRow
        label={t('Retries')}
        description={t('Whether to retry a failed run.')}
        options={[
          { id: 'none', label: t('No retries') },
          { id: 'fixed', label: t('After a fixed delay') },
          { id: 'exponential', label: t('After a doubling delay') },
        ]}
        value={draft.retryKind}
        onChange={(retryKind) => onChange({ retryKind })}
      />
      {draft.retryKind !== 'none' && (
        <NumberRow
          label={t('Attempts')}
          description={t('Including the first one.')}
          min={2}
          max={6}
          {...bound('retryMaxAttempts')}
        />
      )}
      {draft.retryKind === 'fixed' && (
        <NumberRow
          label={t('Delay')}
          description={t('The wait before each retry.')}
          {...delay}
          {...bound('retryDelaySeconds')}
        />
      )}
      {draft.retryKind === 'exponential' && (
        <>
          <NumberRow
            label={t('First delay')}
            description={t('The wait before the first retry.')}
            {...delay}
            {...bound('retryInitialDelaySeconds')}
          />
          <NumberRow
            label={t('Maximum delay')}
            description={t('The longest wait before a retry.')}
            {...delay}
            {...bound('retryMaxDelaySeconds')}
          />
        </>
      )}
      <NumberRow
        label={t('Iterations')}
        description={t('Pause after this many runs.')}
        min={1}
        max={100}
        placeholder={t('Unlimited')}
        {...bound('maxIterations')}
      />
      <SwitchRow
        label={t('Stop on error')}
        description={t('Pause when a run has failed and no retry is left.')}
        isSelected={draft.stopOnError}
        onChange={(stopOnError) => onChange({ stopOnError })}
      />
    </>
  )
}

/**
 * Rendered for heartbeats only, while the limits are open. Turning the check off changes
 * `completionKind` alone, so the condition and the confidence come back when it is turned on
 * again. While it is on, `problemOf` also requires an agent with `supportsTextOnlyOneShot`.
 */
function CompletionCheck({ draft, onChange }: DraftProps) {
  const isOn = draft.completionKind === 'ai-evaluated'
  return (
    <>
      <SwitchRow
        label={t('AI completion check')}
        description={t('After each run, the agent judges whether the goal is reached.')}
        isSelected={isOn}
        onChange={(on) => onChange({ completionKind: on ? 'ai-evaluated' : 'none' })}
      />
      {isOn && (
        <>
          <label className="flex flex-col gap-1.5">
            {t('Stop condition')}
            <TextArea
              fullWidth
              rows={3}
              maxLength={2000}
              placeholder={t('All tests pass.')}
              value={draft.stopWhen}
              onChange={(event) => onChange({ stopWhen: event.target.value })}
            />
          </label>
          <NumberRow
            label={t('Confidence')}
            description={t('How sure the agent must be.')}
            min={0}
            max={100}
            step="any"
            suffix="%"
            value={draft.completionConfidencePercent}
            onChange={(completionConfidencePercent) => onChange({ completionConfidencePercent })}
          />
        </>
      )}
    </>
  )
}
