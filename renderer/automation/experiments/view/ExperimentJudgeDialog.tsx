/*
 * Lets the user pick the agent and model that judge an experiment, and whether they compare
 * changes or responses. The dialog keeps no state of its own: each edit sends a complete new
 * choice to the parent, which passes it back as a prop. That is why confirming needs no argument.
 * The title with the crown is exported for the dialog that follows the run.
 */
import { Crown } from 'lucide-react'
import { buildModelPickerControls } from '../../../composer/controls/model/buildModelPickerControls.tsx'
import { providerEntriesForPicker } from '../../../composer/controls/model/pickerEntries.ts'
import { ThreadComposer } from '../../../composer/controls/ThreadComposer.tsx'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { SegmentedTabs } from '../../../frame/controls/SegmentedTabs.tsx'
import { t } from '../../../frame/text/t.ts'
import { fitJudgeChoice, type JudgeChoice } from './useExperimentJudge.ts'

type Props = {
  judges: readonly AgentStatus[]
  choice: JudgeChoice
  /**
   * The dialog itself sends only complete choices here. Cancelling goes through onClose.
   */
  onChange: (choice: JudgeChoice | undefined) => void
  onConfirm: () => void
  onClose: () => void
}

export function ExperimentJudgeDialog({ judges, choice, onChange, onConfirm, onClose }: Props) {
  // If the chosen agent is no longer among the judges, the first one is shown. With no judges at
  // all, this is undefined, which leaves out the picker and disables the confirm button.
  const agent = judges.find(({ kind }) => kind === choice.agentKind) ?? judges[0]
  const controls =
    agent &&
    buildModelPickerControls({
      model: choice.model,
      effort: choice.effort,
      fast: choice.fast,
      providers: providerEntriesForPicker(judges),
      selectedAgentKind: agent.kind,
      capabilities: agent.capabilities,
      includeFastToggle: true,
      hideLabelOnWrap: false,
      // Effort, speed and mode are carried over from the previous choice, so the result is passed
      // through fitJudgeChoice together with the judges before it is stored.
      onProviderModelChange: ({ agentKind, model }) =>
        onChange(fitJudgeChoice({ ...choice, agentKind, model }, judges)),
      // A patch names only what changed, and the defaults fill in the rest: a patch with just an
      // effort keeps the model and speed. Defaults replace only undefined, so switching fast to
      // false takes effect.
      onConfigPatch: ({ model = choice.model, effort = choice.effort, fast = choice.fast }) =>
        onChange({ ...choice, model, effort, fast }),
    })
  // The composer contributes only its toolbar here. Its submit button is hidden and disabled, so
  // the footer button confirms, and only once a model is set.
  return (
    <Modal
      isOpen
      size="sm"
      onOpenChange={onClose}
      title={<JudgeTitle text={t('Judge the candidates')} />}
      footer={
        <>
          <Button variant="ghost" onPress={onClose}>
            {t('Cancel')}
          </Button>
          <Button isDisabled={!agent || !choice.model} onPress={onConfirm}>
            {t('Judge')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <p className="text-muted">
          {choice.mode === 'changes'
            ? t(
                "An agent reads each candidate's changes, without knowing whose they are, and crowns the best.",
              )
            : t(
                "An agent reads each candidate's answers, without knowing whose they are, and crowns the best.",
              )}
        </p>
        <SegmentedTabs
          equalWidth
          shape="rounded"
          ariaLabel={t('What to compare')}
          tabs={[
            { id: 'changes', label: t('Changes') },
            { id: 'responses', label: t('Responses') },
          ]}
          active={choice.mode}
          onChange={(mode) => onChange({ ...choice, mode })}
        />
        {controls && (
          <ThreadComposer
            toolbarOnly
            hideSubmitButton
            submitDisabled
            submitLabel={t('Judge')}
            onSubmit={onConfirm}
            controls={controls}
          />
        )}
      </div>
    </Modal>
  )
}

export function JudgeTitle({ text }: { text: string }) {
  return (
    <span className="flex items-center gap-2">
      <Crown aria-hidden className="size-4 text-warning" />
      {text}
    </span>
  )
}
