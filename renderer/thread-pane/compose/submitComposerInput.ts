/*
 * Decides what a submission from the composer does. The typed segments are matched against slash
 * commands and then tried in a fixed order: side chat, settings change in front of a task, command
 * on its own, plain message. Paths that carry text for an agent end in `sendFromComposer`, while a
 * command on its own acts locally and is then taken out of the draft. Settings belong to the
 * stored thread and not to the message, so a change has to be applied before the message goes out.
 */
import { toast } from '../../frame/toast/toast.ts'
import { getModelControlOptions, hasPlanMode } from '../../agents/modelOptions.ts'
import { pickedElementSegments } from '../../composer/attachments/pickedElementSegments.ts'
import type { SlashCommandAction } from '../../composer/builtInSlashCommands.ts'
import {
  prepareSlashSegments,
  resolveLeadingChange,
  resolveLocalSlashAction,
  resolveSideChatCommand,
} from '../../composer/input/slash/prepareSlashSegments.ts'
import { requestComposerControl } from '../../composer/useComposerControlRequests.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { SlashCommandEntry } from '../../contracts/records/agents/capabilities.ts'
import { crewBindingFromConfig } from '../../contracts/records/agents/crewBinding.ts'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import { hasPromptContent, segmentsToPromptText, setQuotesApart } from '../../runtime/values/segments.ts'
import { useAppStore } from '../../state/app/store.ts'
import { isFastAvailable } from '../../agents/threadConfig/threadConfigFields.ts'
import { getThread } from '../../state/selectors/records.ts'
import { normalizeThreadConfig } from '../../agents/threadConfig/normalizeThreadConfig.ts'
import { attachmentSegments } from '../../state/drafts/draftAttachments.ts'
import type { DraftContent } from '../../state/drafts/draftContent.ts'
import { applyThreadConfigChange } from '../../threads/actions/input/applyThreadConfigChange.ts'
import { canOpenSideChat, revealSideChat } from '../side-chat/openSideChat.ts'
import { type DeliveryContext, sendFromComposer, type SubmitIntent } from './sendFromComposer.ts'
import { reportCommandFailure } from '../../threads/actions/outcomes/reportCommandFailure.ts'

export type FollowUpBehavior = 'steer' | 'queue'

export type SubmitContext = DeliveryContext & {
  agentStatus: AgentStatus | undefined
  availableCommands: readonly SlashCommandEntry[]
  canSubmit: boolean
  /** Why the user can't submit, if that should be shown. */
  blockedReason?: string | undefined
  /** Whether the agent is working. It then receives the message during its turn, or after it. */
  usesPendingSteerPath: boolean
  followUpBehavior: FollowUpBehavior
}

/**
 * Handles Enter: runs one of the composer's own commands, opens a side chat, or sends the agent
 * a message. Never rejects.
 */
export async function submitComposerInput(content: DraftContent, context: SubmitContext): Promise<void> {
  const { thread, agentStatus, availableCommands, usesPendingSteerPath, followUpBehavior } = context
  const { id: threadId, agentKind, presentationMode, config } = thread
  const slash = {
    agentKind,
    presentationMode,
    supportsSideChat: canOpenSideChat(threadId, presentationMode),
    canPlan: hasPlanMode(agentStatus?.capabilities),
    supportsFast: agentStatus !== undefined && isFastAvailable(agentStatus.capabilities, config.model),
  }
  // Files and picked elements come before the typed text, both in a side chat and in a normal
  // message.
  const attached = [
    ...attachmentSegments(content.attachments),
    ...pickedElementSegments(content.attachments, presentationMode),
  ]
  const typed = prepareSlashSegments(content.segments, availableCommands, slash)
  const change = resolveLeadingChange(typed, slash)
  // After a leading change, the thread in `context` still has the old config, so the current one
  // is looked up at the moment of sending. The old thread serves only if the lookup finds none.
  const deliver = (intent: SubmitIntent, segments: PromptSegment[]) =>
    sendFromComposer(
      { content, intent, segments, prompt: segmentsToPromptText(segments) },
      change ? { ...context, thread: getThread(threadId) ?? thread } : context,
    )

  const sideChat = resolveSideChatCommand(typed, slash)
  // This returns before `canSubmit` is checked, so a blocked composer doesn't keep this function
  // from passing on a side chat prompt.
  if (sideChat?.prompt) return deliver('side-chat', [...attached, ...setQuotesApart(sideChat.segments)])
  if (sideChat) {
    const isShown = await revealSideChat(threadId).catch(reportCommandFailure)
    if (isShown) dropCommand(threadId, content)
    return
  }

  const segments = [...attached, ...setQuotesApart(change?.segments ?? typed)]
  const prompt = segmentsToPromptText(segments)
  // An empty submission ends here silently, before the reason for a block could be shown.
  if (!hasPromptContent(prompt, segments)) return
  if (!context.canSubmit) {
    if (context.blockedReason) toast.info(context.blockedReason)
    return
  }
  // This has to run before `deliver`, which then picks up the new config. For "/fast Bake", fast
  // mode is switched on and only "Bake" is sent.
  if (change) runLocalAction(change.action, context, true)
  // A leading change has already been carried out, so the rest of the text counts as the task and
  // isn't searched for another local command.
  const action = change ? undefined : resolveLocalSlashAction(prompt, slash)
  if (!action) return deliver(usesPendingSteerPath ? followUpBehavior : 'send', segments)
  dropCommand(threadId, content)
  runLocalAction(action, context)
}

/** Removes a command from the draft, but keeps the files for the next message. */
function dropCommand(threadId: string, { segments, attachments }: DraftContent): void {
  const { threadDraftContents, saveThreadDraftContent, clearThreadDraftContent } = useAppStore.getState()
  // Opening a side chat takes time, and the user may have typed something else meanwhile. The
  // draft is only touched if its text still equals what was submitted.
  if (JSON.stringify(threadDraftContents[threadId]?.segments) !== JSON.stringify(segments)) return
  if (attachments.length > 0) saveThreadDraftContent(threadId, { segments: [], attachments })
  else clearThreadDraftContent(threadId)
}

function runLocalAction(
  action: SlashCommandAction,
  { thread: { id, config }, agentStatus }: SubmitContext,
  isForTask = false,
): void {
  switch (action.kind) {
    case 'set-mode':
      return applyThreadConfigChange(id, { ...config, mode: action.mode })
    case 'open-control':
      // Without a crew in the config there is no crew control to open, so the model control opens
      // instead.
      return requestComposerControl(
        id,
        action.target === 'crew' && !crewBindingFromConfig(config) ? 'model' : action.target,
      )
    case 'toggle-fast': {
      // Normalized fields win over those in the config. Without an agent status, `current` is
      // undefined and the command changes nothing.
      const current = agentStatus && { ...config, ...normalizeThreadConfig(agentStatus, config) }
      if (current && getModelControlOptions(agentStatus.capabilities, current.model).fast.available) {
        // "/fast" alone switches fast mode on or off. In front of a task it always switches it on, even if
        // the same text is sent a second time.
        applyThreadConfigChange(id, { ...current, fast: isForTask || !current.fast })
      }
    }
  }
}
