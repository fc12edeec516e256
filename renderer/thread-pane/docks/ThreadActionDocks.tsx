/*
 * Renders the messages on their way to the agent and the request that the user has to answer. The
 * pending steer and the request appear in every presentation mode, while the queue, the departing
 * messages and the replies need a `gui` thread. The queue and the request come from stores, and
 * the rest comes from the surroundings passed in.
 */
import type { FollowUp } from '../../contracts/records/threads/runtimeEvent.ts'
import { t } from '../../frame/text/t.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useThreadFollowUpQueue } from '../../state/threads/followUpQueue.ts'
import { applyThreadConfigChange } from '../../threads/actions/input/applyThreadConfigChange.ts'
import { clearThreadPendingSteer } from '../../threads/actions/input/stageForRunningAgent.ts'
import { reportCommandFailure } from '../../threads/actions/outcomes/reportCommandFailure.ts'
import { openProjectFileInEditor } from '../../threads/actions/panels/openProjectFileInEditor.ts'
import type { DockSurroundings } from '../compose/dockSurroundings.ts'
import { MessageReplies } from '../requests/MessageReplyForm.tsx'
import { sendOrOffer } from '../compose/sendWithoutDraft.ts'
import { isAskedByHelper } from '../requests/requestReaders.ts'
import { RuntimeRequestDock } from '../requests/RuntimeRequestDock.tsx'
import { DepartingMessagesDock } from './followUps/DepartingMessagesDock.tsx'
import { FollowUpQueueDock } from './followUps/FollowUpQueueDock.tsx'
import { offerToDraft } from './followUps/offerToDraft.ts'
import { PendingSteerDock } from './followUps/PendingSteerDock.tsx'

/**
 * The panels that always stay above the composer: messages that wait for the agent, and requests that wait
 * for the user.
 */
export function ThreadActionDocks(props: DockSurroundings & { pendingSteer: FollowUp | undefined }) {
  const { thread, project, pendingSteer, onSubmitInput, onOpenProjectRelativePath, onRestoreComposerFocus } =
    props
  const { id: threadId, config, worktreePath, worktreeBranch } = thread
  const isChat = thread.presentationMode === 'gui'
  // Hooks must run on every render, so the mode is passed as an argument instead of making the
  // call conditional.
  const queue = useThreadFollowUpQueue(threadId, isChat)
  // Only the first open request is shown. The next one takes its place once it leaves the list.
  const request = useAppStore((state) => state.runtimeRequestsByThread[threadId]?.[0])
  // Stays undefined without a project, so a plan's file can then be opened only through
  // `onOpenProjectRelativePath`.
  const openInEditor =
    project &&
    ((path: string) =>
      void openProjectFileInEditor(project, worktreePath, worktreeBranch, path, { markdownPreview: true }))
  // Cancelling clears the steer first and offers its text to the draft only afterwards. If
  // clearing fails, the failure is reported and no text is offered, so a message that may still go
  // out isn't also put in the draft. The reply form gives way to an open request. The key remounts
  // the request panel for each new request, so input for one doesn't carry over to the next.
  // Approving a plan keeps the thread's other settings and changes only the mode and the approval
  // policy.
  return (
    <>
      {pendingSteer && (
        <PendingSteerDock
          pending={pendingSteer}
          isAsking={request !== undefined && !isAskedByHelper(request)}
          onCancel={() =>
            void clearThreadPendingSteer(threadId, pendingSteer.id)
              .then(() => offerToDraft(threadId, pendingSteer, t("The message wasn't sent.")))
              .catch(reportCommandFailure)
          }
        />
      )}
      {isChat && (
        <FollowUpQueueDock threadId={threadId} queue={queue} onRestoreFocus={onRestoreComposerFocus} />
      )}
      {isChat && <DepartingMessagesDock threadId={threadId} shownSteer={pendingSteer} />}
      {isChat && !request && <MessageReplies threadId={threadId} />}
      {request && (
        <RuntimeRequestDock
          key={request.requestId}
          threadId={threadId}
          request={request}
          agentLabel={props.agentStatus?.label}
          onLeave={onRestoreComposerFocus}
          onPlanApproved={(approvalPolicy) =>
            applyThreadConfigChange(threadId, { ...config, mode: 'agent', approvalPolicy })
          }
          onOpenPlanFile={onOpenProjectRelativePath ?? openInEditor}
          onSubmitPlanFeedback={onSubmitInput ?? ((prompt) => sendOrOffer(thread.id, prompt))}
        />
      )}
    </>
  )
}
