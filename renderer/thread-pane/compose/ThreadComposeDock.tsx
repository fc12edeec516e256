/*
 * Assembles the compose area of a thread: the editor with its draft, slash commands, attachments,
 * voice and submission, in a phone or a desktop arrangement. The hooks in ComposeDock feed one
 * ThreadComposer element, which is then placed either in ThreadMobileComposeDock or in
 * ComposerPlace. Key presses in the editor go through interceptComposerKey, which receives the
 * handlers for history, the slash list, pending requests and dictation. Focus requests from
 * elsewhere arrive through the app store and are handled by RequestedFocus.
 */
import {
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useEffectEvent,
  useMemo,
  useRef,
  useState,
} from 'react'
import { threadVoiceSession, useThreadVoiceStore } from '../../composer/voice/threadVoiceSession.ts'
import { VoiceConversationBar, VoiceConversationButton } from '../../composer/voice/VoiceConversation.tsx'
import { resolveAgentStatusForPresentation } from '../../agents/presentationStatus.ts'
import { AttachmentBar } from '../../composer/attachments/AttachmentBar.tsx'
import { ThreadComposer } from '../../composer/controls/ThreadComposer.tsx'
import { VoiceInputSlot } from '../../composer/controls/VoiceInputSlot.tsx'
import { ComposerInput } from '../../composer/input/ComposerInput.tsx'
import { listMcpMentions } from '../../composer/input/mentions/listMcpMentions.ts'
import { useCrewRoleMentions } from '../../composer/input/mentions/useCrewRoleMentions.ts'
import { useThreadMentionCandidates } from '../../composer/input/mentions/useThreadMentionCandidates.ts'
import { SlashCommandList } from '../../composer/input/slash/SlashCommandList.tsx'
import { useSlashList } from '../../composer/input/slash/useSlashList.ts'
import { requestComposerControl } from '../../composer/useComposerControlRequests.ts'
import { useComposerUiStore } from '../../composer/useComposerUiStore.ts'
import { isDictatingIn } from '../../composer/voice/isDictatingIn.ts'
import type { VoiceInputHandle } from '../../composer/voice/VoiceInputButton.tsx'
import { usePluginSkillCommands } from '../../extensions/skills/useSkillCommands.ts'
import { isHomeProjectId } from '../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { ClientSubmissionRecoveryNotice } from '../../threads/submissions/ClientSubmissionRecoveryNotice.tsx'
import { t } from '../../frame/text/t.ts'
import { useEnterSends } from '../../runtime/values/hardwareKeyboard.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { useSidebarUiStore } from '../../sidebar/useSidebarUiStore.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useProject, useThread } from '../../state/selectors/records.ts'
import { attachmentPreviewActions } from '../../timeline/media/attachmentPreviewActions.ts'
import { useHostImageUrlResolver } from '../../timeline/media/useHostImageUrlResolver.ts'
import { ThreadContextIndicator } from '../docks/context/ThreadContextIndicator.tsx'
import { ThreadDockStack } from '../docks/ThreadDockStack.tsx'
import { StrandedAnswerNotices } from '../requests/StrandedAnswerNotices.tsx'
import type { TerminalHandle, ThreadBodyProps } from '../pane/paneProps.ts'
import type { ThreadDockState } from '../pane/useThreadDockState.ts'
import { ComposerPlace } from './ComposerPlace.tsx'
import { ThreadBubbles } from './bubbles/ThreadBubbles.tsx'
import type { DockSurroundings } from './dockSurroundings.ts'
import { interceptComposerKey } from './interceptComposerKey.ts'
import { ThreadMobileComposeDock } from './phone/ThreadMobileComposeDock.tsx'
import { ThreadAddMenu } from './ThreadAddMenu.tsx'
import { threadAttachmentInput } from './threadAttachmentInput.ts'
import { useCrewToolsRelaunch } from './useCrewToolsRelaunch.ts'
import { usePromptHistoryNavigation } from './usePromptHistoryNavigation.ts'
import {
  useThreadSkillPlace,
  useThreadComposerControls,
  useThreadSlashCommands,
} from './useThreadComposerControls.ts'
import { useThreadDraft } from './useThreadDraft.ts'
import { useThreadMcpServers } from './useThreadMcpServers.ts'
import { useThreadSubmit } from './useThreadSubmit.ts'

type Props = ThreadBodyProps & {
  docks: ThreadDockState
  terminalPaneRef?: RefObject<TerminalHandle | null>
  /** Whether Enter sends even on a touch keyboard, where it otherwise starts a new line. */
  submitOnEnter?: boolean | undefined
  /** Called with the height by which the composer overlaps the conversation on a phone. */
  onComposerInsetChange?: (pixels: number) => void
}

/** A thread's composer, with the panels, notices and buttons around it. */
export function ThreadComposeDock(props: Props) {
  const isCompact = useCompactLayout()
  // Remount when the layout changes, because the other layout has a different editor, which starts from the
  // stored draft.
  return <ComposeDock key={`${props.threadId} ${isCompact}`} isCompact={isCompact} {...props} />
}

/**
 * Both threadId and isCompact are part of the key that ThreadComposeDock sets, so neither changes
 * during the life of an instance. State such as isExpanded starts afresh for another thread or
 * layout.
 */
function ComposeDock({ isCompact, ...props }: Props & { isCompact: boolean }) {
  const { threadId, projectLocation, hidden, docks, onSubmitInput } = props
  // The fallback record is used while the store has no record of the thread.
  const thread = useThread(threadId) ?? props.fallbackThread
  const { presentationMode, sessionRef, projectId } = thread
  const project = useProject(projectId)
  // Without a status, the result is the same empty value. Otherwise the memo keeps the resolved
  // status identical between renders until one of the three inputs changes.
  const agentStatus = useMemo(
    () =>
      props.agentStatus && resolveAgentStatusForPresentation(props.agentStatus, presentationMode, sessionRef),
    [props.agentStatus, presentationMode, sessionRef],
  )
  // Serves two purposes: it decides whether Enter sends, and it tells takesFocus whether there is
  // more than an on-screen keyboard.
  const enterSends = useEnterSends()
  // Has an effect only in the compact layout, because collapsed below is false in the other one.
  const [isExpanded, setIsExpanded] = useState(false)
  const [isContextOpen, setIsContextOpen] = useState(false)
  // Marks the bounds of this dock, within which fold checks for dictation and focusRequest looks
  // for a pending request.
  const root = useRef<HTMLDivElement>(null)
  // Null while no voice button has registered its handle, which onStartDictation below reports as
  // false.
  const voiceInput = useRef<VoiceInputHandle>(null)

  // The next calls build on each other: the commands need the skill place, the draft needs the
  // commands, and the slash list needs both the commands and the draft's editor.
  const skillPlace = useThreadSkillPlace(thread, projectLocation, project)
  const commands = useThreadSlashCommands(thread, agentStatus, skillPlace)
  const controls = useThreadComposerControls(thread, agentStatus, projectLocation)
  const draft = useThreadDraft(thread, commands)
  const { editor, attachments } = draft
  // The file picker goes to the add menu, so it is split from the handlers for dropped and pasted
  // files, which are spread onto the composer.
  const { onPickFiles, ...fileDrops } = threadAttachmentInput(props, draft)
  const slashList = useSlashList(commands, editor)
  // The commands are passed on only if the thread has slash commands. Otherwise the hook receives
  // the thread's own falsy value.
  const handleHistoryKey = usePromptHistoryNavigation(threadId, draft, thread.slashCommands && commands)
  // Don't focus the composer automatically in narrow windows, or if there is only an on-screen keyboard. That
  // would expand the composer or open the keyboard, and cover what the user wants to read.
  const takesFocus = !isCompact && enterSends
  // Does nothing where automatic focus is unwanted, so the callbacks below can pass it on without
  // checking the layout themselves.
  const focusComposer = () => (takesFocus ? editor.current?.focus() : undefined)
  // Stays expanded during dictation. Collapsing hides the voice button, because its slot is shown
  // only while the composer isn't collapsed.
  const fold = () => isDictatingIn(root.current) || setIsExpanded(false)
  // Clearing the composer folds it on a phone and returns the focus to it elsewhere. Folding after
  // a successful submission is harmless in the wide layout, where the expanded state isn't used.
  const submit = useThreadSubmit({
    ...props,
    thread,
    agentStatus,
    commands,
    draft,
    onCleared: isCompact ? fold : focusComposer,
    onStopped: focusComposer,
    onSubmitSuccess: fold,
  })
  // If there is a hint, it takes the place of the usual placeholder in the editor.
  const crewHint = useCrewToolsRelaunch(thread, agentStatus?.capabilities)
  const showsVoiceInput = useSharedSettingsStore((settings) => settings.audio.showVoiceInputButton)
  const collapsesInTerminal = useSharedSettingsStore((settings) => settings.collapseTerminalComposer)
  // A draft with content keeps the composer open, so that unsent text isn't tucked away over the
  // terminal.
  const isCollapsible = collapsesInTerminal && presentationMode === 'terminal' && !draft.hasContent
  // The voice store names a single thread, so a conversation in another thread doesn't change this
  // composer.
  const isTalking = useThreadVoiceStore((voice) => voice.threadId === threadId)
  const hostImages = useHostImageUrlResolver(thread.remoteServerId)
  const crewMentions = useCrewRoleMentions(thread.config.crew)
  const pluginMentions = usePluginSkillCommands(skillPlace)
  const mcpServers = useThreadMcpServers(thread)
  const threadMentions = useThreadMentionCandidates(
    {
      kind: isHomeProjectId(projectId) ? 'home' : 'project',
      projectId,
      currentWorktreePath: thread.worktreePath,
    },
    threadId,
  )

  // For example, a phone starts with isExpanded false and is collapsed, while a wide window with
  // the same state is not.
  const collapsed = isCompact && !isExpanded
  // Publishes the state of this composer for others to read. When a dependency changes, React runs
  // the cleanup before the effect, so the entry is removed and written again. After unmounting, no
  // entry for the thread remains.
  useEffect(() => {
    const { setComposerUi, clearComposerUi } = useComposerUiStore.getState()
    setComposerUi(threadId, { presentation: presentationMode, collapsed })
    return () => clearComposerUi(threadId)
  }, [threadId, presentationMode, collapsed])

  // Built anew on each render, so that the handlers see the current draft, controls and slash
  // list.
  const handleKey = (event: KeyboardEvent) =>
    interceptComposerKey(event, {
      thread,
      controls,
      handleHistoryKey,
      handleSlashListKey: slashList.handleKey,
      onSubmitOtherwise: submit.submitOtherwise,
      // Yields false without moving the focus if the draft has content, because the key press then
      // belongs to the text being written. It also yields false if no request offers a control.
      onFocusRequest: () => !draft.hasContent && focusRequest(root.current),
      onOpenModelPicker: () => requestComposerControl(threadId, 'model'),
      // The fallback to false covers the times when the voice button isn't mounted, as during a
      // voice conversation.
      onStartDictation: () => voiceInput.current?.toggle() ?? false,
    })

  // The same bundle goes to the dock stack and bubbles on a wide window, or to the phone's dock,
  // so the two arrangements work from the same data.
  const surroundings: DockSurroundings = {
    thread,
    project,
    agentStatus,
    projectLocation,
    docks,
    onSubmitInput,
    onOpenProjectRelativePath: props.onOpenProjectRelativePath,
    onRestoreComposerFocus: focusComposer,
  }
  // Shown in one place per layout: inside the dock stack on a wide window, or as the notice of the
  // phone's dock. Content that is already merged replaces the draft, and other content goes
  // through recover, so that the draft decides how to combine the two.
  const recoveryNotice = (
    <>
      <StrandedAnswerNotices threadId={threadId} />
      <ClientSubmissionRecoveryNotice
        kind="thread"
        ownerId={threadId}
        pending={submit.isSubmitting}
        onRestore={(content, isMerged) => (isMerged ? draft.replace(content) : draft.recover(content))}
      />
    </>
  )
  // The menu is blocked together with submitting, through the same flag that disables the voice
  // buttons.
  const addMenu = (
    <ThreadAddMenu
      thread={thread}
      projectLocation={projectLocation}
      controls={controls}
      mcpServers={mcpServers}
      isDisabled={submit.isBlocked}
      onPickFiles={onPickFiles}
    />
  )
  // Holds the capability itself rather than a boolean, because starting a conversation needs it.
  // Any content in the draft makes it falsy, which removes the voice button and leaves the normal
  // submit control.
  const liveVoice = presentationMode === 'gui' && !draft.hasContent && agentStatus?.capabilities.liveVoice
  const voiceButton = liveVoice ? (
    <VoiceConversationButton
      scopeId={threadId}
      isDisabled={submit.isBlocked}
      onStart={() => void threadVoiceSession.start({ threadId, capability: liveVoice })}
    />
  ) : undefined
  // The submit button is hidden during a conversation with an empty draft, since there is nothing
  // to send. If onStop is set, the button stays, because it is then the way to stop the agent.
  // Typing brings it back as well.
  const composer = (
    <ThreadComposer
      {...submit.button}
      {...fileDrops}
      submitControl={voiceButton}
      hideSubmitButton={isTalking && !draft.hasContent && !submit.button.onStop}
      toolbarLayoutKey={String(isTalking)}
      attachmentDropScope="panel"
      preserveDisabledControlStyle
      compact={isCompact}
      controls={controls}
      fixedContent={
        <>
          {!isCompact && (
            <ThreadDockStack
              {...surroundings}
              isContextOpen={isContextOpen}
              onCloseContextDock={() => setIsContextOpen(false)}
            >
              {recoveryNotice}
            </ThreadDockStack>
          )}
          {slashList.isShown && <SlashCommandList {...slashList.listProps} />}
        </>
      }
      attachmentBar={
        <AttachmentBar
          attachments={attachments.attachments}
          imageUrlForPath={hostImages.imageUrlForPath}
          remoteImageReadiness={hostImages.readiness}
          onRemove={attachments.removeAttachment}
          {...attachmentPreviewActions(attachments.attachments, hostImages, projectLocation)}
        />
      }
      inputContent={
        <ComposerInput
          ref={editor}
          {...slashList.inputProps}
          ariaLabel={t('Message')}
          placeholder={crewHint ?? submit.placeholder}
          compact={isCompact}
          hasAttachments={attachments.attachments.length > 0}
          submitOnEnter={props.submitOnEnter || enterSends}
          projectId={projectId}
          projectLocation={projectLocation}
          pluginMentions={pluginMentions}
          mcpMentions={listMcpMentions(mcpServers)}
          crewMentions={crewMentions}
          threadMentions={threadMentions}
          onTextChange={draft.save}
          onSubmit={submit.button.onSubmit}
          onPasteFiles={fileDrops.onPasteFiles}
          onInterceptKey={handleKey}
        />
      }
      leadingControls={addMenu}
      afterControls={
        <>
          {!isCompact && (
            <ThreadContextIndicator
              thread={thread}
              agentStatus={agentStatus}
              isOpen={isContextOpen}
              onToggle={() => setIsContextOpen(!isContextOpen)}
            />
          )}
          {isTalking && <VoiceConversationBar threadId={threadId} hasDraft={draft.hasContent} />}
          <VoiceInputSlot
            show={showsVoiceInput && !collapsed && !isTalking}
            isDisabled={submit.isBlocked}
            successorComposerKey={() => threadId}
            mentionRef={editor}
            voiceInputRef={voiceInput}
          />
        </>
      }
    />
  )

  // While the dock is hidden, RequestedFocus isn't mounted, so a request for the focus waits in
  // the store until the dock is shown.
  return (
    <div ref={root} data-compose-dock={threadId} className="contents">
      {!hidden && (
        <RequestedFocus
          threadId={threadId}
          onRequest={() => {
            // A double click on a thread in the sidebar opens it and starts renaming it. Leave the focus in
            // the field for the name.
            if (takesFocus && !useSidebarUiStore.getState().editingThreadId) editor.current?.placeCaret('end')
          }}
        />
      )}
      {isCompact ? (
        <ThreadMobileComposeDock
          surroundings={surroundings}
          isExpanded={isExpanded}
          hasContent={draft.hasContent}
          controls={controls}
          notice={recoveryNotice}
          onExpandedChange={setIsExpanded}
          onInsetChange={props.onComposerInsetChange}
        >
          {composer}
        </ThreadMobileComposeDock>
      ) : (
        <ComposerPlace isCollapsible={isCollapsible}>
          <ThreadBubbles {...surroundings} />
          {composer}
        </ComposerPlace>
      )}
    </div>
  )
}

/**
 * A separate component, because every opened thread requests the focus, and the composer need
 * not re-render for that.
 */
function RequestedFocus({ threadId, onRequest }: { threadId: string; onRequest: () => void }) {
  // The selector returns a boolean, so this component re-renders when the request starts or stops
  // matching its thread, not on other changes to the store.
  const isRequested = useAppStore((state) => state.pendingComposerFocusThreadId === threadId)
  // The parent passes a new function on each render. The effect event calls the latest one without
  // making it a dependency, which would run the effect again on each of those renders.
  const handleRequest = useEffectEvent(onRequest)
  useEffect(() => {
    // Clearing the request below makes the effect run once more, and that run ends here.
    if (!isRequested) return
    handleRequest()
    // The request is cleared even if the handler chose not to move the focus. Otherwise it would
    // remain pending and could take the focus later, for example after a remount.
    useAppStore.getState().clearComposerFocusRequest(threadId)
  }, [isRequested, threadId])
  return null
}

/**
 * In order of preference. A selector is tried across the whole request before the next one counts,
 * so a suggested answer wins even if it comes after other options. Within the last entry, the
 * first match in document order wins.
 */
const REQUEST_CONTROLS = [
  '[data-suggested]',
  '[data-approval-option]',
  '[data-question-option], textarea, input, a',
]

/**
 * Moves the focus to the preferred control of a pending request or reply form, and reports whether
 * it found one. Without a dock, a request or a matching control, it returns false and the focus
 * stays where it is.
 */
function focusRequest(dock: HTMLElement | null): boolean {
  // If there are several, the first in document order is used, and controls in the others aren't
  // considered.
  const request = dock?.querySelector('[data-runtime-request], [data-message-reply-form]')
  // Focus the suggested answer rather than the first one: users press Enter out of habit, and the first one
  // may grant a lasting permission.
  const control = REQUEST_CONTROLS.map((selector) => request?.querySelector<HTMLElement>(selector)).find(
    Boolean,
  )
  // With two approval options of which the second is marked as suggested, the first selector
  // already finds the second option, and that one receives the focus.
  control?.focus()
  return Boolean(control)
}
