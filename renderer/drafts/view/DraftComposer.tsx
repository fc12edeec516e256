/*
 * Builds the whole composer of a thread that doesn't exist yet: prompt, attachments, model and
 * worktree controls, experiment candidates and voice input. The hooks run as a chain. The choice
 * of agent feeds the experiment, the worktree, the commands and the tools, these feed the content,
 * and the submit hook takes the results of nearly all of them. One composer key ties the parts
 * together, so requests for a control, the focus and the voice input find this composer. Files
 * from the picker, imports and drops pass through one attach function, which also works after the
 * view is gone.
 */
import { type KeyboardEvent, Suspense, useRef } from 'react'
import { VoiceConversationButton } from '../../composer/voice/VoiceConversation.tsx'
import { supportsPresentationMode } from '../../agents/choosePresentationMode.ts'
import { AttachmentBar } from '../../composer/attachments/AttachmentBar.tsx'
import { attachPastedFiles } from '../../composer/attachments/attachPastedFiles.ts'
import { composerShortcutAction } from '../../composer/composerShortcutAction.ts'
import { runComposerControlAction } from '../../composer/controls/runComposerControlAction.ts'
import { PresentationModeTabs } from '../../composer/controls/small/PresentationModeTabs.tsx'
import { focusComposerInSight, returnFocusToPrompt } from '../../composer/controls/focusPrompt.ts'
import { ThreadComposer } from '../../composer/controls/ThreadComposer.tsx'
import { VoiceInputSlot } from '../../composer/controls/VoiceInputSlot.tsx'
import { ComposerInput } from '../../composer/input/ComposerInput.tsx'
import { listMcpMentions } from '../../composer/input/mentions/listMcpMentions.ts'
import { useCrewRoleMentions } from '../../composer/input/mentions/useCrewRoleMentions.ts'
import { useThreadMentionCandidates } from '../../composer/input/mentions/useThreadMentionCandidates.ts'
import { SlashCommandList } from '../../composer/input/slash/SlashCommandList.tsx'
import { useSlashList } from '../../composer/input/slash/useSlashList.ts'
import { requestComposerControl } from '../../composer/useComposerControlRequests.ts'
import type { VoiceInputHandle } from '../../composer/voice/VoiceInputButton.tsx'
import { usePluginSkillCommands } from '../../extensions/skills/useSkillCommands.ts'
import { isHomeProject } from '../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { createDeferredComponent } from '../../shell/deferred/createDeferredComponent.tsx'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { callHost, devicePlatform, readBridge } from '../../runtime/bridge.ts'
import { hasOnScreenKeyboard, useEnterSends } from '../../runtime/values/hardwareKeyboard.ts'
import { useCoarseInput, useCompactLayout } from '../../runtime/values/viewport.ts'
import { useKeybindingStore } from '../../shell/keys/useKeybindingStore.ts'
import { resolveWorktreeLocation } from '../../threads/actions/input/locateThread.ts'
import { attachmentPreviewActions } from '../../timeline/media/attachmentPreviewActions.ts'
import { useAppStore } from '../../state/app/store.ts'
import { draftAttachmentsFromPaths } from '../../state/drafts/draftAttachments.ts'
import type { DraftAttachment } from '../../state/drafts/draftContent.ts'
import { useHostImageUrlResolver } from '../../timeline/media/useHostImageUrlResolver.ts'
import { useDraftExperiment } from '../experiment/useDraftExperiment.ts'
import { DraftNotices } from '../notices/DraftNotices.tsx'
import { ClientSubmissionRecoveryNotice } from '../../threads/submissions/ClientSubmissionRecoveryNotice.tsx'
import { crewScopeFor } from '../../thread-pane/crews/useCrewsForScope.ts'
import { DraftAddMenu, draftToolChips } from './DraftAddMenu.tsx'
import { DraftWorktreeControls } from './DraftWorktreeControls.tsx'
import type { ThreadDraftViewProps } from './types.ts'
import { draftIdOf } from './draftIdOf.ts'
import { useDraftContent } from './useDraftContent.ts'
import { draftSkillPlace, useDraftControls, useDraftSlashCommands } from './useDraftControls.ts'
import { useDraftSelection } from './useDraftSelection.ts'
import { useDraftSubmit } from './useDraftSubmit.ts'
import { useDraftTools } from './useDraftTools.ts'
import { useDraftWorktree } from './useDraftWorktree.ts'
import { useFocusOnVisit } from './useFocusOnVisit.ts'

/**
 * The dynamic import loads the dock's code only when it is needed. The dock is rendered inside a
 * Suspense without a fallback, so nothing shows in its place until the code has arrived.
 */
const ExperimentCandidatesDock = createDeferredComponent(
  async () => (await import('../experiment/ExperimentCandidatesDock.tsx')).ExperimentCandidatesDock,
)

/**
 * The worktree controls render nothing when no worktree is available, but their wrapper stays.
 * Hiding the empty wrapper keeps it from adding a gap to the surrounding flex layout.
 */
const WORKTREE_CONTROLS =
  'flex min-w-0 items-center gap-0.5 empty:hidden [&_.button]:text-muted [&_.button:hover]:text-foreground'

/** The composer of a new thread, with all settings that are chosen before it starts. */
export function DraftComposer(props: ThreadDraftViewProps) {
  const { project, isolatedDraft, importFiles } = props
  // An isolated draft brings its own id. For others the key comes from the draft id, so 'mill'
  // gives 'draft:mill'. The same key must go to the controls, the submit hook and the dock
  // attribute, or requests such as opening the model picker would miss this composer.
  const composerKey = isolatedDraft?.composerId ?? `draft:${draftIdOf(props)}`
  // The quick composer keeps the full layout even where the viewport counts as compact.
  const isPhone = useCompactLayout() && !props.quickComposer
  const isTouch = useCoarseInput()
  const enterSends = useEnterSends()
  const choice = useDraftSelection(props)
  const experiment = useDraftExperiment(props, choice)
  const { candidates } = experiment
  // The last argument tells whether an experiment is running. Compare with undefined and not with
  // the length, because an empty list of candidates still counts as a running experiment.
  const worktree = useDraftWorktree(props, choice, candidates !== undefined)
  const { commands, areSkillsKnown } = useDraftSlashCommands(project, choice)
  const controls = useDraftControls(props, composerKey, choice)
  // Undefined unless the user has selected an existing worktree. The content, the thread mentions
  // and the prompt's file location all use this path, so they agree on the folder that the thread
  // will work in.
  const worktreePath = worktree.existing?.worktreePath
  const tools = useDraftTools(project, choice)
  // Needs the commands and the tools' switch from the hooks above, so it has to come after them.
  const content = useDraftContent(props, composerKey, worktreePath, {
    commands,
    areSkillsKnown,
    switchOn: tools.switchOn,
  })
  const { editor, attachments } = content
  // An explicit prop wins, even when it is false. Without it, only a compact layout with touch
  // input goes without focus. A narrow window with a mouse and a wide touch screen both take it.
  const takesFocus = props.autoFocusComposer ?? !(isPhone && isTouch)
  // An isolated draft doesn't take the focus on visits. The prompt's autoFocus below still uses
  // takesFocus alone, so it can get the focus when it mounts.
  const root = useFocusOnVisit(editor, takesFocus && !isolatedDraft)
  // Comes last in the chain, because it starts the thread from the choice, worktree, content and
  // candidates that the hooks above have settled.
  const launch = useDraftSubmit(props, { composerKey, choice, worktree, content, commands, candidates })
  // The parent can report a submission of its own. Both cases lock the same controls: voice input,
  // the experiment switch and the candidates.
  const isPending = launch.isSubmitting || props.submissionPending === true

  const slashList = useSlashList(commands, editor)
  // Lets the dictation shortcut reach the voice input, which is rendered further down in the
  // toolbar. It is null as long as no handle is attached.
  const voiceInput = useRef<VoiceInputHandle>(null)
  const showsVoiceInput = useSharedSettingsStore((settings) => settings.audio.showVoiceInputButton)
  const hostImages = useHostImageUrlResolver(project.remoteServerId)
  const crewMentions = useCrewRoleMentions(choice.selection?.crew)
  const pluginMentions = usePluginSkillCommands(draftSkillPlace(project, choice.selection))
  const threadMentions = useThreadMentionCandidates({
    kind: isHomeProject(project) ? 'home' : 'project',
    projectId: project.id,
    currentWorktreePath: worktreePath,
  })

  // Gets each key that the prompt offers for interception. The user's shortcuts come first and the
  // slash list second, so a shortcut also works while the list is open. The result tells the
  // prompt whether the key was taken.
  function handleKey(event: KeyboardEvent): boolean {
    // Reads the bindings at the moment of the key press. The component needs no subscription, and
    // a changed binding applies to the next key.
    const { keybindings } = useKeybindingStore.getState()
    const action = composerShortcutAction(event, keybindings, devicePlatform())
    const context = {
      controls,
      // Asks for the model picker by composer key, because its open state belongs to the control
      // and not to this component.
      onOpenModelPicker: () => requestComposerControl(composerKey, 'model'),
      // Without a voice input, the optional call gives undefined. The fallback turns that into
      // false, meaning that dictation didn't start.
      onStartDictation: () => voiceInput.current?.toggle() ?? false,
    }
    // Ignore repeated events, because a held key would cycle through all modes.
    const isTaken = action && (event.repeat || runComposerControlAction(action, context))
    // Two kinds of keys get here: those without a shortcut, and those whose action reported that
    // it did nothing. A repeated shortcut key doesn't get here. It counts as taken although no
    // action ran, so a held key neither types text nor moves through the slash list.
    if (!isTaken) return slashList.handleKey(event)
    // Keeps the key from typing into the prompt or triggering a browser default. Stopping the
    // propagation also keeps handlers further out from acting on the same key.
    event.preventDefault()
    event.stopPropagation()
    return true
  }

  /**
   * Adds files to the draft. The user may have left this view while the file picker was open or the files
   * were copied. In that case, the files are added to the started thread or the stored draft.
   */
  function attach(paths: readonly string[] | null | undefined, source?: DraftAttachment['source']): void {
    // A picker that was closed without a choice can give null or an empty list. Neither changes
    // the draft.
    if (!paths?.length) return
    const files = draftAttachmentsFromPaths(paths)
    // Takes the actions from the store and not from a hook, because this function can run after
    // the component has unmounted.
    const { appendDraftAttachments, appendThreadDraftAttachments } = useAppStore.getState()
    // React clears the ref on unmount, so an empty ref means that the user has left. Only then is
    // the started thread looked up, and it gets the files if there is one. With the view still
    // open, or for an isolated draft, the files go through the attachments hook. What remains is a
    // closed view whose draft never started, and there the files go to the stored draft. Asking
    // for the thread first would divert files from an open composer.
    const startedId = editor.current ? undefined : launch.startedThreadId()
    if (startedId) appendThreadDraftAttachments(startedId, files)
    else if (editor.current || isolatedDraft) attachments.addFiles(paths, source)
    else appendDraftAttachments(draftIdOf(props), files)
  }
  // Passes both routes along: one for images from the clipboard, and the attach function above for
  // files that have a path.
  const paste = (files: readonly File[]) => attachPastedFiles(attachments.addClipboardImage, attach, files)
  // The caller's picker has priority over the host's. If neither exists, this stays undefined, and
  // the add menu gets no handler for picking files.
  const pick = props.pickFiles ?? (readBridge()?.pickFiles && (() => callHost('pickFiles', {})))
  // One agent per mode is enough, and it needn't be the same agent. With one agent that only
  // supports 'gui' and another that only supports 'terminal', both modes are on offer and the tabs
  // can show.
  const offers = (mode: 'gui' | 'terminal') =>
    choice.agents.some((agent) => supportsPresentationMode(agent, mode))
  const showsModeTabs = !props.chatOnly && offers('gui') && offers('terminal')
  // Undefined while nothing is selected, or when the selected kind isn't among the available
  // agents. The mode tabs are left out then, because they need the agent's label and its supported
  // modes.
  const selected = choice.agents.find(({ kind }) => kind === choice.selection?.agentKind)
  // Created once and placed in one of two spots: in the toolbar, or below the composer on a phone.
  // The two conditions exclude each other, so the controls never appear twice.
  const worktreeControls = <DraftWorktreeControls project={project} worktree={worktree} />

  return (
    <div ref={root} data-compose-dock={composerKey} className="flex flex-col gap-2">
      {showsModeTabs && choice.selection && selected && (
        <PresentationModeTabs
          supportsGui={supportsPresentationMode(selected, 'gui')}
          supportsTerminal={supportsPresentationMode(selected, 'terminal')}
          agentLabel={selected.label}
          presentationMode={choice.selection.presentationMode}
          onChange={choice.changePresentationMode}
          onPointed={() => hasOnScreenKeyboard() || focusComposerInSight(composerKey)}
        />
      )}
      <ThreadComposer
        variant={props.composerVariant ?? 'draft'}
        compact={isPhone}
        controls={controls}
        toolbarLayoutKey={`${worktree.isAvailable} ${worktree.mode} ${worktree.hasChanges} ${worktree.branch}`}
        attachmentDropScope="panel"
        onAttachFiles={attach}
        // Files that are dragged from this folder are inserted with relative paths. This is always the
        // project's own folder, because a worktree has copies of the files at the same relative paths.
        draftRoot={{ projectLocation: project.location, remoteServerId: project.remoteServerId }}
        onPasteFiles={paste}
        onImportFiles={importFiles && ((files) => void importFiles(files).then(attach, showFailure))}
        submitLabel={props.submitLabel ?? (candidates ? t('Start experiment') : t('Send'))}
        submitDisabled={!content.hasContent || launch.blockedReason !== undefined}
        submitDisabledReason={launch.blockedReason}
        submitPending={isPending}
        submitControl={
          launch.startVoice && (
            <VoiceConversationButton
              scopeId={composerKey}
              isDisabled={launch.blockedReason !== undefined}
              onStart={launch.startVoice}
            />
          )
        }
        onSubmit={launch.submit}
        fixedContent={
          <>
            <DraftNotices project={project} choice={choice} isDetectingAgents={props.isDetectingAgents} />
            {!isolatedDraft && (
              <ClientSubmissionRecoveryNotice
                kind="project"
                ownerId={draftIdOf(props)}
                pending={isPending}
                onRestore={(restored, isMerged) =>
                  isMerged ? content.replace(restored) : content.recover(restored)
                }
              />
            )}
            {candidates && (
              <Suspense>
                {/* After a click on the list of agents, return the focus to the prompt. Otherwise, each space
                    that the user types would press the clicked button again and add another agent. */}
                <div
                  role="presentation"
                  className="contents"
                  onClickCapture={({ detail, currentTarget }) =>
                    detail > 0 && returnFocusToPrompt(currentTarget)
                  }
                >
                  <ExperimentCandidatesDock
                    candidates={candidates}
                    agents={props.agentStatuses}
                    isAddDisabled={isPending || !launch.isChoiceReady}
                    isSubmitting={isPending}
                    onAdd={experiment.add}
                    onCancel={experiment.end}
                    onRemove={experiment.remove}
                  />
                </div>
              </Suspense>
            )}
            {slashList.isShown && <SlashCommandList {...slashList.listProps} />}
          </>
        }
        attachmentBar={
          <AttachmentBar
            attachments={attachments.attachments}
            leading={draftToolChips(choice, tools)}
            imageUrlForPath={hostImages.imageUrlForPath}
            remoteImageReadiness={hostImages.readiness}
            onRemove={attachments.removeAttachment}
            {...attachmentPreviewActions(attachments.attachments, hostImages, project.location)}
          />
        }
        inputContent={
          <ComposerInput
            ref={editor}
            {...slashList.inputProps}
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- the view's only purpose is to write
            autoFocus={takesFocus}
            ariaLabel={t('Message')}
            placeholder={
              props.composerPlaceholder ??
              t(isPhone ? 'Describe a task' : 'Describe a task. @ mentions files, / lists commands')
            }
            compact={isPhone}
            hasAttachments={attachments.attachments.length > 0}
            submitOnEnter={props.submitOnEnter ?? enterSends}
            projectId={project.id}
            projectLocation={resolveWorktreeLocation(project.location, worktreePath)}
            pluginMentions={pluginMentions}
            mcpMentions={tools.isFixed ? undefined : listMcpMentions(tools.servers)}
            onMcpMentionSelect={tools.switchOn}
            crewMentions={crewMentions}
            threadMentions={threadMentions}
            onTextChange={content.save}
            onSubmit={launch.submit}
            onPasteFiles={paste}
            onInterceptKey={handleKey}
          />
        }
        leadingControls={
          <DraftAddMenu
            machineKey={crewScopeFor(project.location, project.remoteServerId)}
            tools={tools}
            controls={controls}
            experiment={
              experiment.isOffered
                ? {
                    enabled: candidates !== undefined,
                    isDisabled:
                      isPending ||
                      (!candidates &&
                        !(worktree.isAvailable && launch.isChoiceReady && !project.remoteServerId)),
                    // Starting an experiment needs an available worktree, a ready choice and a
                    // project without a remote server. Ending one needs none of these, so a user
                    // isn't stuck in an experiment when a condition no longer holds. Only a
                    // pending submission blocks both directions.
                    onToggle: (isOn) => (isOn ? experiment.begin() : experiment.end()),
                  }
                : undefined
            }
            onPickFiles={pick && (() => void pick().then(attach, showFailure))}
          />
        }
        afterControls={
          <>
            {!isPhone && <div className={WORKTREE_CONTROLS}>{worktreeControls}</div>}
            <VoiceInputSlot
              // Stop the voice input when the quick composer's window closes.
              show={showsVoiceInput && !props.isLeaving}
              isDisabled={isPending}
              successorComposerKey={() => launch.startedThreadId() ?? composerKey}
              mentionRef={editor}
              voiceInputRef={voiceInput}
            />
          </>
        }
      />
      {/* The toolbar of a phone has no space for these controls. */}
      {isPhone && <div className={WORKTREE_CONTROLS}>{worktreeControls}</div>}
    </div>
  )
}
