import { useMemo, useState } from 'react'
import { supportsPresentationMode } from '../../../agents/choosePresentationMode.ts'
import { ThreadComposer } from '../../../composer/controls/ThreadComposer.tsx'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { buildThreadTranscriptContext } from '../../../drafts/store/heldTranscript.ts'
import { sideChatSnapshotBudget } from '../../../drafts/store/transcripts.ts'
import { useDraftControls } from '../../../drafts/view/useDraftControls.ts'
import { useDraftSelection } from '../../../drafts/view/useDraftSelection.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { t } from '../../../frame/text/t.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { continueThreadInProvider, type Handoff } from './continueThreadInProvider.ts'

type Props = {
  thread: Thread
  project: Project
  projectLocation: ProjectLocation
  installedAgents: readonly AgentStatus[]
  onClose: () => void
}

const DEFAULT_PROMPT = 'Continue where the conversation left off.'

/** Mounted only while it is open. It closes once the handoff is under way, so a failure loses no prompt. */
export function ProviderSwitchDialog({ thread, project, projectLocation, installedAgents, onClose }: Props) {
  const agentStatuses = useMemo(
    () =>
      installedAgents.filter(
        (agent) => agent.kind !== thread.agentKind && supportsPresentationMode(agent, 'gui'),
      ),
    [installedAgents, thread.agentKind],
  )
  const initial = { agentKind: agentStatuses[0]?.kind ?? '', config: { model: '' } }
  // What is picked here is not remembered for the project's next thread.
  const draft = { project, agentStatuses, chatOnly: true, draftSelection: { initial, onChange() {} } }
  const choice = useDraftSelection(draft)
  const controls = useDraftControls(draft, `switch:${thread.id}`, choice)
  const { agent, launchConfig: config } = choice
  const [prompt, setPrompt] = useState('')
  const [pending, setPending] = useState<Handoff['mode']>()
  const [error, setError] = useState<string>()

  async function readContext(contextSize: string | undefined) {
    const { id: threadId, agentKind, sessionRef, worktreePath } = thread
    const label = installedAgents.find(({ kind }) => kind === agentKind)?.label ?? agentKind
    const transcript = buildThreadTranscriptContext(thread, label, sideChatSnapshotBudget(contextSize))
    if (transcript || !sessionRef) return transcript ?? null
    const selection = { model: thread.config.model, effort: thread.config.effort }
    return callHost('extractContext', {
      threadId,
      agentKind,
      sessionRef,
      projectLocation,
      worktreePath,
      selection,
    })
  }

  function continueInProvider(mode: Handoff['mode']) {
    if (!agent || !config || pending) return
    const target = { agentKind: agent.kind, targetLabel: agent.label, config, mode }
    setPending(mode)
    setError(undefined)
    readContext(config.contextSize)
      .then((extracted) =>
        continueThreadInProvider(thread, { ...target, prompt: prompt.trim() || DEFAULT_PROMPT, extracted }),
      )
      .then(onClose, (failure: unknown) => {
        setError(translateErrorMessage(failure))
        setPending(undefined)
      })
  }

  const button = (mode: Handoff['mode']) => ({
    isDisabled: !agent || (pending !== undefined && pending !== mode),
    isPending: pending === mode,
    onPress: () => continueInProvider(mode),
  })
  return (
    <Modal
      isOpen
      size="lg"
      onOpenChange={onClose}
      isLocked={pending !== undefined}
      title={t('Continue in another agent')}
      footer={
        <>
          <Button variant="tertiary" {...button('fork')}>
            {t('Fork')}
          </Button>
          <Button variant="primary" {...button('switch')}>
            {t('Switch')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <p>
          {t(
            'The new agent is given the conversation so far. Switch this thread to it, or fork a new one beside it.',
          )}
        </p>
        <ThreadComposer
          autoFocus
          hideSubmitButton
          controls={controls}
          prompt={prompt}
          placeholder={t('What should it do next? (optional)')}
          submitLabel={t('Switch')}
          submitDisabled={!agent}
          onPromptChange={setPrompt}
          onSubmit={() => continueInProvider('switch')}
        />
        <FormError text={agent ? error : t('No other agent is available.')} />
      </div>
    </Modal>
  )
}
