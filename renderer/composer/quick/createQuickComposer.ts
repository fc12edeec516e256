import { createStore } from 'zustand'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { retireAcceptedClientSubmission } from '../../threads/submissions/send.ts'
import { readClientSubmission } from '../../threads/submissions/submissions.ts'
import { waitForClientSubmission } from '../../threads/submissions/waitForClientSubmission.ts'
import { quickDraftId } from '../../state/drafts/draftIdsOfProject.ts'
import type { DraftLaunchRequest } from '../../drafts/view/types.ts'
import { callHost, readBridge } from '../../runtime/bridge.ts'
import { useAppStore } from '../../state/app/store.ts'
import { type DraftContent, draftContentAfter, isEmptyDraft } from '../../state/drafts/draftContent.ts'
import type { SubmissionOutcome } from '../../threads/actions/launch/submission.ts'

const OPENING_MS = 220
const CLOSING_MS = 180
/**
 * How long to wait for a thread in a new worktree to start. Creating the worktree of a large repository may
 * take many minutes.
 */
export const WORKTREE_LAUNCH_SUBMISSION_WAIT_MS = 2 * 600_000 + 60_000

export type QuickComposerState = {
  phase: 'opening' | 'idle' | 'sending' | 'closing'
  /** The project and agents of the message that is being sent. They stay visible until it is sent. */
  pending?: { project: Project; agentStatuses: AgentStatus[] } | undefined
  sendCount: number
}

/**
 * The state of the quick composer's window, which is hidden and shown again, but never closed. An operation
 * that was started before the window was hidden must not affect it when it is shown again.
 */
export function createQuickComposer() {
  const store = createStore<QuickComposerState>()(() => ({ phase: 'opening', sendCount: 0 }))
  let showing = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  function enter(phase: QuickComposerState['phase'], next?: { afterMs: number; run: () => void }): void {
    clearTimeout(timer)
    store.setState({ phase })
    if (next) timer = setTimeout(next.run, next.afterMs)
  }

  function hide(startedIn: number): void {
    if (showing === startedIn) ignoreFailure(readBridge()?.dismissQuickComposer?.())
  }

  return {
    store,
    show(): void {
      showing += 1
      enter('opening', {
        afterMs: OPENING_MS,
        run: () => enter(store.getState().pending ? 'sending' : 'idle'),
      })
    },
    stop(): void {
      showing += 1
      clearTimeout(timer)
    },
    dismiss({ focusMainWindow = false } = {}): void {
      const { phase } = store.getState()
      if (phase === 'closing' || phase === 'sending') return
      const startedIn = showing
      const leave = async () => {
        if (focusMainWindow) await callHost('focusWindow').catch(() => undefined) // Hide it anyway.
        hide(startedIn)
      }
      enter('closing', { afterMs: CLOSING_MS, run: () => void leave() })
    },
    /**
     * The main window starts the thread. This window waits for the outcome, which is stored where both can
     * read it.
     */
    async send(
      pending: NonNullable<QuickComposerState['pending']>,
      input: DraftLaunchRequest,
    ): Promise<SubmissionOutcome> {
      const startedIn = showing
      const projectId = pending.project.id
      const draftId = quickDraftId(projectId)
      const { clientSubmissionId: id, worktreeBranch, existingWorktreePath } = input
      store.setState({ pending })
      enter('sending')
      try {
        await readBridge()?.submitQuickComposer?.({ projectId, input })
        if (id) {
          await waitForClientSubmission(
            id,
            worktreeBranch && !existingWorktreePath ? WORKTREE_LAUNCH_SUBMISSION_WAIT_MS : undefined,
          )
          const sent = await readClientSubmission(id).catch(() => undefined) // It was sent anyway.
          await retireAcceptedClientSubmission(id, () => useAppStore.getState().clearDraftContent(draftId))
          if (sent) keepAddition(draftId, sent.content.checkpoint.content)
        }
      } catch (error) {
        store.setState({ pending: undefined, phase: 'idle' })
        throw error
      }
      await new Promise((resolve) => setTimeout(resolve, OPENING_MS))
      store.setState(({ sendCount }) => ({ sendCount: sendCount + 1, pending: undefined, phase: 'idle' }))
      hide(startedIn)
      return 'accepted'
    },
  }
}

/** After a message was sent, removes its text from the draft, but keeps what the user has typed since. */
function keepAddition(draftId: string, sent: DraftContent): void {
  const { draftContents, saveDraftContent, clearDraftContent } = useAppStore.getState()
  const draft = draftContents[draftId]
  const added = draft && draftContentAfter(sent, draft)
  if (!added) return
  if (isEmptyDraft(added)) clearDraftContent(draftId)
  else saveDraftContent(draftId, added)
}
