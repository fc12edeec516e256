import { createDeferredComponent } from '../../shell/deferred/createDeferredComponent.tsx'
import { Suspense, use, useEffect, useState } from 'react'
import { DEFAULT_TERMINAL_SIZE } from '../../contracts/wire/names.ts'
import { memo } from '../../frame/text/memo.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { PanelVisibleContext } from '../../shell/chrome/panelContexts.ts'
import { PaneDropIndicators } from '../../shell/drag/PaneDropIndicators.tsx'
import { useProject, useThread } from '../../state/selectors/records.ts'
import { useProviderSwitchRequestStore } from '../../state/threads/holds.ts'
import type { TerminalSize } from '../../contracts/wire/terminalWatch.ts'
import { consumePendingLaunch } from './consumePendingLaunch.ts'
import { type ThreadPaneProps, threadPanePropsEqual } from './paneProps.ts'
import { ThreadGuiBody } from './ThreadGuiBody.tsx'
import { ThreadPaneHeader } from './ThreadPaneHeader.tsx'
import { ThreadTerminalBody } from './ThreadTerminalBody.tsx'
import { typedHandoff } from './providerSwitch/typedHandoff.ts'
import { SubAgentOpener } from '../sub-agents/SubAgentOpener.tsx'

const ProviderSwitchDialog = createDeferredComponent(
  async () => (await import('./providerSwitch/ProviderSwitchDialog.tsx')).ProviderSwitchDialog,
)

const ALIGNMENTS = { left: 'mr-auto', center: 'mx-auto', right: 'ml-auto' }

/** One thread: its header, its conversation or terminal, and its composer. Key it by the thread's id. */
export const ThreadPane = memo(function ThreadPane(props: ThreadPaneProps) {
  const { thread, agentStatus, projectLocation, hidden, chatOnly, paneAlign = 'center', droppableRef } = props
  const threadId = thread.id
  const isTerminal = thread.presentationMode === 'terminal'
  // On a phone, the app's own bar shows the title and the thread's actions.
  const hasHeader = (!useCompactLayout() || props.surface === 'window') && !chatOnly
  const isVisible = use(PanelVisibleContext) && !hidden

  const [terminalSize, setTerminalSize] = useState<TerminalSize>()
  const launchSize = isTerminal ? terminalSize : DEFAULT_TERMINAL_SIZE
  const { pendingLaunch } = props
  useEffect(() => {
    // An empty prompt is valid: it resumes the agent without sending a message.
    if (pendingLaunch.prompt !== undefined && launchSize) void consumePendingLaunch(threadId, launchSize)
  }, [threadId, pendingLaunch, launchSize])

  const canSwitch =
    props.canContinueInProvider === true &&
    props.installedAgents.some(({ kind }) => kind !== thread.agentKind)
  const [isSwitching, setIsSwitching] = useState(false)
  const isSwitchRequested = useProviderSwitchRequestStore((state) => state.threadId === threadId) && canSwitch
  if (isSwitchRequested && !isSwitching) setIsSwitching(true)
  const [wasLeftOpen, setLeftOpen] = useState(() => typedHandoff.read(threadId) !== undefined)
  if (wasLeftOpen && canSwitch && isVisible) {
    setLeftOpen(false)
    setIsSwitching(true)
  }
  useEffect(() => {
    if (isSwitchRequested) useProviderSwitchRequestStore.getState().clear(threadId)
  }, [threadId, isSwitchRequested])

  const { pickFiles, importFiles, onSubmitInput, onOpenProjectRelativePath } = props
  const body = {
    threadId,
    fallbackThread: thread,
    agentStatus,
    projectLocation,
    hidden,
    pickFiles,
    importFiles,
    onSubmitInput,
    onOpenProjectRelativePath,
  }
  return (
    <PanelVisibleContext value={isVisible}>
      <div
        ref={droppableRef}
        data-quorvane-thread-pane
        data-quorvane-attachment-drop-target
        data-quorvane-pane-hidden={hidden || undefined}
        data-thread-id={threadId}
        className={`m-thread @container/pane relative flex size-full min-h-0 min-w-0 flex-col ${isTerminal ? 'm-thread--terminal' : ''} ${props.isDragging ? 'opacity-50' : ''}`}
      >
        <PaneDropIndicators dropIndicator={props.dropIndicator} />
        {hasHeader && (
          <ThreadPaneHeader
            {...props}
            alignClass={ALIGNMENTS[paneAlign]}
            onOpenProviderSwitch={canSwitch ? () => setIsSwitching(true) : undefined}
          />
        )}
        <div className={`flex min-h-0 w-full max-w-260 flex-1 flex-col ${ALIGNMENTS[paneAlign]}`}>
          <div
            className={`relative flex min-h-0 w-full max-w-conversation flex-1 flex-col ${ALIGNMENTS[paneAlign]}`}
          >
            {isTerminal ? (
              <ThreadTerminalBody {...body} onTerminalResize={setTerminalSize} />
            ) : (
              <ThreadGuiBody {...body} submitOnEnter={chatOnly} />
            )}
          </div>
        </div>
        <SubAgentOpener threadId={threadId} projectLocation={projectLocation} />
        {isSwitching && <ProviderSwitch {...props} onClose={() => setIsSwitching(false)} />}
      </div>
    </PanelVisibleContext>
  )
}, threadPanePropsEqual)

function ProviderSwitch(props: ThreadPaneProps & { onClose: () => void }) {
  const thread = useThread(props.thread.id) ?? props.thread
  const project = useProject(thread.projectId)
  if (!project) return null
  return (
    <Suspense>
      <ProviderSwitchDialog
        thread={thread}
        projectLocation={props.projectLocation}
        installedAgents={props.installedAgents}
        project={project}
        onClose={props.onClose}
      />
    </Suspense>
  )
}
