/*
 * Lets the user continue a thread in another installed agent, in the same thread or in a fork. The
 * form starts from what was kept for this thread, or else from a suggested prompt, and edits go to
 * the app store as they happen. Submitting reads the conversation so far and passes it with the
 * prompt to `continueThreadInProvider`. On success the dialog forgets the form, closes and
 * requests focus for the thread that continues; on failure it stays open with the error.
 */
import { useMemo, useRef, useState } from 'react'
import { isSameData } from '../../../contracts/helpers/isSameData.ts'
import { focusComposerInSight } from '../../../composer/controls/focusPrompt.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { DraftComposer } from '../../../drafts/view/DraftComposer.tsx'
import type { DraftLaunchRequest, OwnedSelection } from '../../../drafts/view/types.ts'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { SegmentedTabs } from '../../../frame/controls/SegmentedTabs.tsx'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { t } from '../../../frame/text/t.ts'
import { hasOnScreenKeyboard } from '../../../runtime/values/hardwareKeyboard.ts'
import { resolveHostFileAccess } from '../../../runtime/values/hostFileAccess.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { type DraftContent, isEmptyDraft } from '../../../state/drafts/draftContent.ts'
import type { SubmissionOutcome } from '../../../threads/actions/launch/submission.ts'
import { continueThreadInProvider, type Handoff } from './continueThreadInProvider.ts'
import { readHandoffContext } from './readHandoffContext.ts'
import { typedHandoff } from './typedHandoff.ts'

type Props = {
  thread: Thread
  project: Project
  projectLocation: ProjectLocation
  /**
   * May include the thread's current agent, which the dialog leaves out of the choice.
   */
  installedAgents: readonly AgentStatus[]
  /**
   * Called both when the user closes the dialog and after the conversation was continued.
   */
  onClose: () => void
}

/**
 * Mount this dialog only while it is open. It stays open until the other agent is being started, so that the
 * typed prompt isn't lost if something fails before that. Closing it earlier cancels the attempt.
 */
export function ProviderSwitchDialog(props: Props) {
  const { thread, project, projectLocation, installedAgents } = props
  const others = useMemo(
    () => installedAgents.filter(({ kind }) => kind !== thread.agentKind),
    [installedAgents, thread.agentKind],
  )
  // The composer gets the project with the given location in place of the project's own. Memoized,
  // so that it stays the same object until one of the two changes.
  const inWorktree = useMemo(() => ({ ...project, location: projectLocation }), [project, projectLocation])
  // Kept in state, so that edits are compared with the same text for as long as the dialog is
  // mounted.
  const [proposed] = useState<DraftContent>(() => ({
    segments: [{ kind: 'text', content: t('Continue where the conversation left off.') }],
    attachments: [],
  }))
  const [typed] = useState(() => typedHandoff.read(thread.id))
  // A kept form brings its draft id along, because its text is stored under that id. Without one,
  // a new id starts an empty slot.
  const [draftId] = useState(() => typed?.draftId ?? `handoff:${crypto.randomUUID()}`)
  // Use a separate composer id for each draft. Otherwise, if the user discards a draft while its text is
  // still being saved, the text would reappear in the next draft.
  const composerId = `switch:${draftId}`
  // Read once, when the dialog mounts. The suggestion is used if nothing is stored under the id.
  const [draft, setDraft] = useState(() => useAppStore.getState().threadDraftContents[draftId] ?? proposed)
  // A new form proposes the first other agent, with no model chosen yet, and the view the thread
  // has now. If there is no other agent, the kind is empty.
  const [selection, setSelection] = useState<OwnedSelection>(
    typed?.selection ?? {
      agentKind: others[0]?.kind ?? '',
      config: { model: '' },
      presentationMode: thread.presentationMode,
    },
  )
  const [mode, setMode] = useState<Handoff['mode']>(typed?.mode ?? 'switch')
  // A ref, because the composer asks for this id right after the start, without waiting for a
  // render.
  const continuedId = useRef<string>(undefined)
  // What was last asked for, and the id reserved for its new thread. Both outlive a failed
  // attempt, so that a retry can be recognised.
  const attempt = useRef<{ asked: object; newThreadId: string }>(undefined)
  /** Cancels the attempt that is running. Without it, a host that doesn't answer would keep the dialog open. */
  const [running, setRunning] = useState<AbortController>()
  const [error, setError] = useState<string>()
  // Falls back to the kind, because the thread's current agent may no longer be installed.
  const labelOf = (agentKind: string) =>
    installedAgents.find(({ kind }) => kind === agentKind)?.label ?? agentKind

  // Compares content, so typing the suggestion back in counts as unedited. The modal gets a
  // stricter value: an emptied prompt or a running attempt doesn't count as edited there.
  const isEdited = !isSameData(draft, proposed)
  // Only an edited prompt makes the form worth keeping. A different mode or agent alone isn't
  // passed on.
  typedHandoff.useKept(thread.id, isEdited ? { draftId, mode, selection } : undefined)
  function change(content: DraftContent): void {
    setDraft(content)
    const { saveThreadDraftContent, clearThreadDraftContent } = useAppStore.getState()
    if (isSameData(content, proposed)) clearThreadDraftContent(draftId)
    else saveThreadDraftContent(draftId, content)
  }
  // Closing during an attempt cancels it and keeps the form. Closing at any other time, including
  // after success, removes both the form and its stored draft.
  function onClose(): void {
    running?.abort()
    // The user hasn't discarded the text, so it is there again when the dialog opens the next time.
    if (running) return props.onClose()
    typedHandoff.forget(thread.id)
    useAppStore.getState().clearThreadDraftContent(draftId)
    props.onClose()
  }

  async function continueInProvider(request: DraftLaunchRequest): Promise<SubmissionOutcome> {
    const { agentKind, config, prompt, segments, presentationMode = 'gui' } = request
    // Each attempt has its own controller, so cancelling one can't affect a later one.
    const attempting = new AbortController()
    const { signal } = attempting
    setRunning(attempting)
    setError(undefined)
    try {
      const source = { thread, projectLocation, label: labelOf(thread.agentKind) }
      // The chosen context size limits how much of the conversation is read.
      const extracted = await readHandoffContext(source, config.contextSize)
      const target = { agentKind, targetLabel: labelOf(agentKind), config, presentationMode }
      const asked = { ...target, prompt, segments, mode }
      // Pressing the button again after a failure, with nothing changed, reuses the id, so a
      // thread that was created after all is found again. Changing the prompt, agent, settings or
      // mode makes it a different request with a new id. The extracted history isn't compared,
      // since it may have grown in between.
      if (!isSameData(attempt.current?.asked, asked))
        attempt.current = { asked, newThreadId: crypto.randomUUID() }
      const handoff = { ...asked, extracted, newThreadId: attempt.current!.newThreadId }
      const startedId = await continueThreadInProvider(thread, project, handoff, signal)
      // The call can also return normally after a cancellation, for example with the source
      // thread's id. Stop here, because the dialog is already closed and its form must be kept.
      if (signal.aborted) return 'cancelled'
      // Set this before closing, so that the id is there when the composer asks for it.
      continuedId.current = startedId
      // This `onClose` comes from the render in which the attempt began, where `running` was still
      // undefined. It therefore clears the form and doesn't abort the attempt that just succeeded.
      onClose()
      // Request the focus together with closing the dialog, which would otherwise return the focus to the
      // button that opened it.
      useAppStore.getState().requestComposerFocus(startedId)
      return 'accepted'
    } catch (failure) {
      // Cancelling also surfaces as an exception, which isn't an error to show.
      if (signal.aborted) return 'cancelled'
      setError(translateErrorMessage(failure))
      // Ends the busy state, so that the user can try again, and closing asks about edited text
      // again.
      setRunning(undefined)
      return 'cancelled'
    }
  }

  const { pickFiles, importFiles } = resolveHostFileAccess(thread)
  return (
    <Modal
      isOpen
      size="lg"
      onOpenChange={onClose}
      isEdited={isEdited && !isEmptyDraft(draft) && !running}
      isBusy={running !== undefined}
      title={t('Continue in another agent')}
    >
      <div data-quorvane-attachment-drop-target="" className="flex flex-col gap-3">
        <SegmentedTabs
          equalWidth
          shape="rounded"
          ariaLabel={t('Where to continue')}
          tabs={[
            { id: 'switch', label: t('Switch this thread') },
            { id: 'fork', label: t('Fork a new thread') },
          ]}
          active={mode}
          onChange={setMode}
          onPointed={() => hasOnScreenKeyboard() || focusComposerInSight(composerId)}
        />
        <p className="text-muted">
          {mode === 'switch'
            ? t('The new agent is given the conversation so far and takes over.')
            : t('The new agent is given the conversation so far and works beside this thread.')}
        </p>
        <DraftComposer
          project={inWorktree}
          agentStatuses={others}
          pickFiles={pickFiles}
          importFiles={importFiles}
          composerVariant="active"
          composerPlaceholder={t('What should it do next?')}
          submitLabel={mode === 'switch' ? t('Switch') : t('Fork')}
          // Choices made here aren't stored as defaults for the project's next thread.
          draftSelection={{ initial: selection, onChange: setSelection }}
          isolatedDraft={{
            composerId,
            initialContent: draft,
            onChange: change,
            // A function, so that the composer reads the current id and not the one from its last
            // render.
            startedThreadId: () => continuedId.current,
          }}
          onStart={continueInProvider}
        />
        <FormError text={error} />
      </div>
    </Modal>
  )
}
