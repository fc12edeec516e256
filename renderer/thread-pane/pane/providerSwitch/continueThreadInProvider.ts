import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { type ThreadConfig, type PresentationMode } from '../../../contracts/records/threads/threadConfig.ts'
import type { ExtractedContext } from '../../../contracts/records/threads/threadInput.ts'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { hostAdapterFor } from '../../../remote/adapters/hostAdapterFor.ts'
import { setThreadGroupsOnHost } from '../../../remote/catalog/intents.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { definedOnly } from '../../../runtime/client/apiPath.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { emptyDraft, mergeDraftContent } from '../../../state/drafts/draftContent.ts'
import { threadsById } from '../../../state/selectors/records.ts'
import { forkTitle } from '../../../threads/actions/forkTitle.ts'
import { insertLaunchUserMessage } from '../../../threads/actions/launch/insertLaunchUserMessage.ts'
import { draftContentFromSideChatEntry } from '../../side-chat/sideChatDraft.ts'
import { assembleTransferredContextPrompt } from './assembleTransferredContextPrompt.ts'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import { announceLaunchThread } from '../../../threads/actions/launch/announceLaunchThread.ts'
import { stageLaunchAttachments } from '../../../threads/actions/launch/launchThread.ts'
import { closeThreadSession } from '../../../threads/actions/sessions/closeThreadSession.ts'
import { isProjectHostOffline } from '../../../remote/servers/availability.ts'

export type Handoff = {
  agentKind: string
  targetLabel: string
  config: ThreadConfig
  presentationMode: PresentationMode
  prompt: string
  segments: PromptSegment[] | undefined
  /** `switch` continues in the same thread, `fork` in a new one beside it. */
  mode: 'switch' | 'fork'
  /**
   * Id for the new thread, if one has to be created. A retry uses the same id, so that it doesn't create a
   * second thread if the host's first answer was lost.
   */
  newThreadId: string
  extracted: ExtractedContext | null
}

/**
 * Continues a conversation with another agent. A terminal has no timeline to continue in, so in that case a
 * new thread replaces the old one. Returns the id of the thread that continues. Aborting changes nothing.
 */
export async function continueThreadInProvider(
  source: Thread,
  project: Project,
  handoff: Handoff,
  signal: AbortSignal,
): Promise<string> {
  signal.throwIfAborted()
  if (isProjectHostOffline(project))
    throw new Error(t("The project's host is offline. Connect to it, then start the thread."))
  const isInPlace =
    handoff.mode === 'switch' && source.presentationMode === 'gui' && handoff.presentationMode === 'gui'
  return isInPlace
    ? runProviderHandoff(source, handoff, signal)
    : continueInNewThread(source, project, handoff, signal)
}

async function runProviderHandoff(source: Thread, handoff: Handoff, signal: AbortSignal) {
  const { id: threadId, agentKind: fromAgentKind } = source
  const { agentKind, config, targetLabel } = handoff
  // Upload the files now, because their local copies are deleted with the dialog.
  const typed = await stageLaunchAttachments(source, handoff)
  const { prompt, segments } = await launchInput(threadId, typed)
  signal.throwIfAborted()
  useAppStore.getState().applyProviderSwitch(threadId, { agentKind, config, presentationMode: 'gui' })
  const app = useAppStore.getState()
  const thread = threadsById(app.threads).get(threadId)
  if (!thread) return threadId
  const itemId = `handoff-${crypto.randomUUID()}`
  const payload = { fromAgentKind, toAgentKind: agentKind, at: new Date().toISOString() }
  app.applyRuntimeEvents(threadId, [
    { type: 'item.started', threadId, itemId, itemType: 'provider_handoff', payload },
    { type: 'item.completed', threadId, itemId },
  ])
  const messageId = insertLaunchUserMessage(thread, prompt, segments)
  const notice = toast.success(t('Switched to {targetLabel}', { targetLabel }))
  function undo(): void {
    toast.close(notice)
    const { threadDraftContents, saveThreadDraftContent, removeThreadRuntimeItem } = useAppStore.getState()
    // Put the typed text back into the thread's draft, because it isn't stored anywhere else. Save a new
    // object, so that the composer notices the change.
    const draft = threadDraftContents[threadId] ?? emptyDraft
    saveThreadDraftContent(threadId, { ...mergeDraftContent(draftContentFromSideChatEntry(typed), draft) })
    for (const shownId of [messageId, itemId]) if (shownId) removeThreadRuntimeItem(threadId, shownId)
    hostAdapterFor(source)?.refreshCatalog()
  }
  app.queueThreadLaunch(threadId, prompt, segments, messageId, {
    providerSwitch: {
      fromAgentKind,
      handoffItemId: itemId,
      contextStrategy: 'context-file',
      onRefused: undo,
    },
  })
  return threadId
}

async function continueInNewThread(source: Thread, project: Project, handoff: Handoff, signal: AbortSignal) {
  const { agentKind, config, presentationMode, targetLabel } = handoff
  const { projectId, worktreePath, worktreeBranch } = source
  const isFork = handoff.mode === 'fork'
  const hostId = handoff.newThreadId
  const row = hostAdapterFor(source)?.projectThreadRow(hostId) ?? { threadId: hostId }
  const { threadId: id } = row
  const app = useAppStore.getState()
  // After an attempt that only seemed to fail, the thread may already exist.
  if (!threadsById(app.threads).has(id)) {
    // Save the transferred history under the source thread, because the host doesn't have the new thread yet.
    const { prompt, segments } = await launchInput(source.id, handoff)
    signal.throwIfAborted()
    const thread = app.createThread({
      ...row,
      projectId,
      agentKind,
      config,
      worktreePath,
      worktreeBranch,
      presentationMode,
      focus: false,
      ...(isFork ? { title: forkTitle(source.title), ...groupWith(source) } : { title: source.title }),
    })
    // If the thread is deleted here, `announceLaunchThread` also deletes it on its host.
    const cancel = () => app.deleteThread(id)
    signal.addEventListener('abort', cancel)
    try {
      // Create the thread on its host before a pane shows it, because the pane reads the history from there.
      const message = await stageLaunchAttachments(thread, definedOnly({ prompt, segments }))
      const announcement = await announceLaunchThread(thread, project, message, { keepsTitle: true })
      if (announcement === 'cancelled') return source.id
      if (announcement === 'created') app.queueThreadLaunch(id, prompt, message.segments)
    } catch (error) {
      app.deleteThread(id)
      throw error
    } finally {
      signal.removeEventListener('abort', cancel)
    }
  }
  if (isFork) {
    app.openThreadSideBySide(id)
    // A phone shows only the focused pane, so focus the new thread.
    app.setFocusedPane(id)
  } else {
    app.replacePaneId(source.id, id)
    // Close the previous agent's session now. Otherwise, it would only end after a long idle time.
    ignoreFailure(closeThreadSession(source.id, { keepSidePanels: true }))
  }
  toast.success(
    handoff.extracted
      ? t('Continued in {targetLabel} with its context', { targetLabel })
      : t('Continued in {targetLabel}', { targetLabel }),
  )
  return id
}

function launchInput(threadId: string, { prompt, segments, extracted }: Handoff) {
  return assembleTransferredContextPrompt({
    threadId,
    prompt,
    segments,
    extractedContext: extracted,
    saveContext: (file) => callHost('saveHandoffContext', file),
  })
}

/** Returns the thread's group, and creates one if it has none. */
function groupWith(source: Thread) {
  const group = {
    groupId: source.groupId ?? crypto.randomUUID(),
    groupName: source.groupName ?? source.title,
  }
  if (source.groupId) return group
  useAppStore.setState(({ threads }) => ({
    threads: threads.map((thread) => (thread.id === source.id ? { ...thread, ...group } : thread)),
  }))
  setThreadGroupsOnHost([{ threadId: source.id, ...group }])
  return group
}
