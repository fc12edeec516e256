import { Input } from '@heroui/react/input'
import { useMemo, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import type { Schedule } from '../../../contracts/records/automation/schedule.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { TextArea } from '../../../frame/controls/TextArea.tsx'
import { msg, t } from '../../../frame/text/t.ts'
import { useAppStore } from '../../../state/app/store.ts'
import type { Creation, ScheduleCommands } from '../createScheduleCommands.ts'
import { previewNextRun } from '../previewNextRun.ts'
import {
  automationErrorKey,
  canSaveScheduleDraft,
  draftToSchedulePayload,
  type ScheduleDraft,
  scheduleToDraft,
} from '../scheduleDraft.ts'
import type { ScheduleHostKey } from '../scheduleHost.ts'
import { SwitchRow } from './fields.tsx'
import { heartbeatTargets } from './heartbeatTargets.ts'
import { ScheduleAgentControls } from './ScheduleAgentControls.tsx'
import { ScheduleAutomationSection } from './ScheduleAutomationSection.tsx'
import { ScheduleProjectRow } from './ScheduleProjectRow.tsx'
import { ScheduleRecurrenceSection } from './ScheduleRecurrenceSection.tsx'
import { typedSchedule } from './typedSchedule.ts'

const PROBLEMS = {
  'time-limit': msg('Enter a time limit of at most 1440 minutes.'),
  iterations: msg('Enter an iteration limit from 1 to 100, or none.'),
  target: msg('Choose a thread for the heartbeats.'),
  'retry-ceiling': msg("The maximum delay can't be shorter than the first delay."),
  retry: msg('Retries need 2 to 6 attempts and delays of 1 to 3600 seconds.'),
  completion: msg('The completion check needs a stop condition and a confidence from 0 to 100.'),
  judge: msg("This agent can't check a stop condition. Choose another one, or turn the check off."),
}

type Props = {
  initial: ScheduleDraft
  /**
   * The latest version of the schedule. It may change while the editor is open, for example because the
   * schedule pauses itself.
   */
  stored: Schedule | undefined
  hostKey: ScheduleHostKey
  agents: readonly AgentStatus[]
  commands: ScheduleCommands
  /** The error of the last attempt to save the schedule. */
  error: string
  onClose: () => void
}

export function ScheduleEditorDialog({ initial, stored, hostKey, agents, commands, error, onClose }: Props) {
  // Only store and save the fields that the user has changed. The others come from `stored`, so that they
  // show changes from other windows.
  const [typed] = useState(() => typedSchedule.read(hostKey))
  const [changes, setChanges] = useState<Partial<ScheduleDraft>>(typed?.changes ?? {})
  const draft = useMemo(
    () => ({ ...(stored ? scheduleToDraft(stored) : initial), ...changes }),
    [stored, initial, changes],
  )
  /**
   * The prompt that the user has seen. If the stored one has changed since, saving fails instead of replacing
   * it.
   */
  const [formerPrompt, setFormerPrompt] = useState(initial.prompt)
  const [chosenEnabled, setEnabled] = useState(typed?.enabled)
  const enabled = chosenEnabled ?? stored?.enabled ?? draft.enabled
  const [isBusy, setBusy] = useState(false)
  // All attempts to save use the same id, so that a retry after a lost answer doesn't create a second
  // schedule.
  const [creation, setCreation] = useState<Creation>(
    () => typed?.creation ?? { commandId: crypto.randomUUID(), wasTried: false },
  )
  /** Whether the schedule was deleted elsewhere, and the user was told. */
  const [isGone, setGone] = useState(false)
  const isEdited = Object.keys(changes).length > 0 || chosenEnabled !== undefined
  const isTried = creation.wasTried || isBusy
  typedSchedule.useKept(
    hostKey,
    isEdited
      ? {
          initial: { ...initial, prompt: formerPrompt },
          changes,
          enabled: chosenEnabled,
          creation: { ...creation, wasTried: isTried },
        }
      : undefined,
  )
  const { projects, threads } = useAppStore(
    useShallow((state) => ({ projects: state.projects, threads: state.threads })),
  )
  const targets = heartbeatTargets({ projects, threads }, hostKey, draft)
  const preview = useMemo(() => previewNextRun(draft), [draft])
  const problem = problemOf(draft, targets, agents)
  const canSave = canSaveScheduleDraft(draft, preview.recurrenceIsValid) && !problem
  const onChange = (change: Partial<ScheduleDraft>) => setChanges((before) => ({ ...before, ...change }))
  function changePrompt(prompt: string): void {
    if (changes.prompt === undefined) setFormerPrompt(draft.prompt)
    onChange({ prompt })
  }

  /**
   * Throws if the prompt was changed elsewhere, so that saving doesn't overwrite it. Other fields aren't
   * checked, because they are easily restored, while writing a prompt may have taken an hour.
   */
  function requireSeenPrompt({ prompt }: Schedule): void {
    if (changes.prompt === undefined || [formerPrompt, changes.prompt.trim()].includes(prompt)) return
    setFormerPrompt(prompt)
    throw new Error(
      t('The prompt has changed in the meantime. Save again to replace it, or cancel to see it.'),
    )
  }

  async function saveScheduleDraft(): Promise<void> {
    setBusy(true)
    const change = (latest: Schedule) => {
      requireSeenPrompt(latest)
      return draftToSchedulePayload({
        ...scheduleToDraft(latest),
        ...changes,
        enabled: chosenEnabled ?? latest.enabled,
      })
    }
    const saved = await (draft.id && !isGone
      ? commands.update(draft.id, change, () => setGone(true))
      : commands.create(draftToSchedulePayload({ ...draft, enabled }), 'editor', creation))
    if (saved) return onClose()
    setCreation({ ...creation, wasTried: true })
    setBusy(false)
  }

  // Show the error in the footer, so that it is always visible next to the button.
  const footer = (
    <div className="flex w-full flex-wrap items-center justify-end gap-2">
      <div className="min-w-0 flex-1 basis-48">
        <p aria-live="polite" className="text-xs text-danger">
          {problem && t(PROBLEMS[problem])}
        </p>
        <FormError text={error} />
      </div>
      <div className="flex gap-2">
        <Button variant="ghost" isDisabled={isBusy} onPress={onClose}>
          {t('Cancel')}
        </Button>
        <Button isDisabled={!canSave} isPending={isBusy} onPress={() => void saveScheduleDraft()}>
          {draft.id ? t('Save') : t('Create')}
        </Button>
      </div>
    </div>
  )
  return (
    <Modal
      isOpen
      size="lg"
      isLocked={isBusy}
      isEdited={isEdited}
      title={draft.id ? t('Edit schedule') : t('New schedule')}
      footer={footer}
      onOpenChange={onClose}
    >
      <div className="flex flex-col gap-3 text-sm text-foreground">
        <SwitchRow
          label={t('Enabled')}
          description={t('A paused schedule runs only when you start it.')}
          isSelected={enabled}
          onChange={setEnabled}
        />
        <label className="flex flex-col gap-1.5">
          {t('Name')}
          <Input
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- users enter the name of a new schedule first
            autoFocus={!draft.id}
            fullWidth
            placeholder={t('Daily brief')}
            value={draft.name}
            onChange={(event) => onChange({ name: event.target.value })}
          />
        </label>
        <label className="flex flex-col gap-1.5">
          {t('Prompt')}
          <TextArea
            fullWidth
            rows={4}
            placeholder={t('What should the agent do each time?')}
            value={draft.prompt}
            onChange={(event) => changePrompt(event.target.value)}
          />
        </label>
        <ScheduleProjectRow draft={draft} hostKey={hostKey} projects={projects} onChange={onChange} />
        <ScheduleAgentControls draft={draft} agents={agents} onChange={onChange} />
        <ScheduleRecurrenceSection draft={draft} preview={preview} onChange={onChange} />
        <ScheduleAutomationSection draft={draft} targets={targets} onChange={onChange} />
      </div>
    </Modal>
  )
}

function problemOf(
  draft: ScheduleDraft,
  targets: readonly { id: string }[],
  agents: readonly AgentStatus[],
): keyof typeof PROBLEMS | null {
  const key = automationErrorKey(draft)
  if (draft.automationMode !== 'heartbeat' || key === 'time-limit' || key === 'iterations') return key
  if (!targets.some(({ id }) => id === draft.heartbeatTargetThreadId)) return 'target'
  const canJudge = agents.find(({ kind }) => kind === draft.agentKind)?.capabilities.supportsTextOnlyOneShot
  return key ?? (draft.completionKind === 'ai-evaluated' && !canJudge ? 'judge' : null)
}
