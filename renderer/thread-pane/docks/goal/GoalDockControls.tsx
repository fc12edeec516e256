/*
 * Shows icon buttons for the goal actions that the host makes available, and a modal for changing
 * the objective. The buttons and the modal's Save send their requests through one function, which
 * tracks the pending action, reports failures and ends the edit on success. The text in the modal
 * doubles as its open state: `undefined` means closed. That text is also handed to a typed form
 * keyed by thread, from which it is read again when the controls mount.
 */
import { Pause, Pencil, Play, X } from 'lucide-react'
import { useState } from 'react'
import type { ProcedurePayload } from '../../../contracts/procedures/catalogue.ts'
import { GOAL_OBJECTIVE_MAX_CHARS } from '../../../contracts/procedures/groups/threads.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { TextArea } from '../../../frame/controls/TextArea.tsx'
import { text } from '../../../contracts/kit.ts'
import { msg, t } from '../../../frame/text/t.ts'
import { offerUndo } from '../../../frame/toast/offerUndo.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { createTypedForm } from '../../../state/persistence/createTypedForm.ts'
import type { GoalAction, ThreadGoalSummary } from '../../../state/docks/threadGoal.ts'
import { addToDraft } from '../followUps/addToDraft.ts'
import { ThreadDockIconButton } from '../kit/ThreadDockIconButton.tsx'

/**
 * The order here is the order on screen. `availableActions` only filters this list, so the order
 * in which the host names the actions has no effect.
 */
const BUTTONS = [
  { action: 'edit', Icon: Pencil, label: msg('Edit the goal') },
  { action: 'pause', Icon: Pause, label: msg('Pause the goal') },
  { action: 'resume', Icon: Play, label: msg('Resume the goal') },
  { action: 'clear', Icon: X, label: msg('Clear the goal') },
] as const

const typedGoal = createTypedForm('goal', text)

type Props = { threadId: string; state: ThreadGoalSummary; onDismiss?: (() => void) | undefined }

/** These controls only send requests. The displayed goal changes when the host reports the change. */
export function GoalDockControls({
  threadId,
  state: { objective, status, availableActions = [], sourceItemId: goalItemId },
  onDismiss,
}: Props) {
  const [pendingAction, setPendingAction] = useState<GoalAction>()
  // Read once, on mount. If text was kept for this thread, the modal is open from the first
  // render.
  const [edited, setEdited] = useState(() => typedGoal.read(threadId))
  // Text equal to the current objective is passed as `undefined`, so that opening the modal
  // without typing leaves nothing to keep.
  typedGoal.useKept(threadId, edited === objective ? undefined : edited)
  // Save compares the trimmed text. With the objective "Bake", typing "Bake " marks the modal as
  // edited, but Save stays disabled. Text of only spaces becomes '' and disables it too.
  const newObjective = edited?.trim() ?? ''

  function endEdit(): void {
    typedGoal.forget(threadId)
    setEdited(undefined)
  }

  /**
   * Offers to restore the goal, because the button that clears it looks like one that only hides the panel.
   */
  function offerBack(): void {
    // For the objective "Bake" the draft gets `/goal Bake`. The goal isn't set again until the
    // user sends that prompt.
    const segment = { kind: 'text' as const, content: `/goal ${objective}` }
    offerUndo(t('The goal was cleared.'), () => addToDraft(threadId, [segment]), {
      label: t('Add to prompt'),
    })
  }

  async function run(payload: ProcedurePayload<'controlThreadGoal'>) {
    setPendingAction(payload.action)
    try {
      await callHost('controlThreadGoal', payload)
      // Reached only if the host accepted the request. After a failure the modal stays open with
      // the typed text, so the user can try again.
      endEdit()
      // `status` and `objective` are the values from the render in which the button was pressed,
      // so they still describe the goal that was cleared, even if the host has reported its
      // removal by now.
      if (payload.action === 'clear' && status !== 'complete') offerBack()
    } catch (error) {
      showFailure(error)
    } finally {
      setPendingAction(undefined)
    }
  }

  return (
    <>
      {BUTTONS.filter(({ action }) => availableActions.includes(action)).map(({ action, Icon, label }) => (
        <ThreadDockIconButton
          key={action}
          label={t(label)}
          danger={action === 'clear'}
          isDisabled={pendingAction !== undefined}
          isPending={pendingAction === action}
          onPress={() =>
            action === 'edit' ? setEdited(objective) : void run({ threadId, goalItemId, action })
          }
        >
          <Icon />
        </ThreadDockIconButton>
      ))}
      {onDismiss && !availableActions.includes('clear') && (
        <ThreadDockIconButton label={t('Dismiss the goal')} onPress={onDismiss}>
          <X />
        </ThreadDockIconButton>
      )}
      <Modal
        isOpen={edited !== undefined}
        isEdited={edited !== undefined && edited !== objective}
        onOpenChange={endEdit}
        title={t('Edit the goal')}
        footer={
          <>
            <Button variant="ghost" onPress={endEdit}>
              {t('Cancel')}
            </Button>
            <Button
              isDisabled={!newObjective || newObjective === objective}
              isPending={pendingAction === 'edit'}
              onPress={() => void run({ threadId, goalItemId, action: 'edit', objective: newObjective })}
            >
              {t('Save')}
            </Button>
          </>
        }
      >
        <label className="flex flex-col gap-1 p-0.5">
          {t('Objective')}
          <TextArea
            autoFocus
            fullWidth
            rows={5}
            maxLength={GOAL_OBJECTIVE_MAX_CHARS}
            value={edited ?? ''}
            onChange={(event) => setEdited(event.target.value)}
          />
        </label>
      </Modal>
    </>
  )
}
