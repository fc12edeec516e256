import { useEffect, useMemo, useState } from 'react'
import {
  ClientContextCaptureProvider,
  ComposerBrowserKindsProvider,
} from '../../composer/clientContextCapture.ts'
import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { FormError } from '../../frame/controls/FormError.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { t } from '../../frame/text/t.ts'
import { BrowserRemoteConnectionGate } from '../../remote/browserClient/BrowserRemoteConnectionGate.tsx'
import { selectBrowserBridgeServer } from '../../remote/browserClient/selectBoundServer.ts'
import { useRemoteServerConnection } from '../../remote/connect/useRemoteServerConnection.ts'
import { remoteServerConnectionKey } from '../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import { useAppStore } from '../../state/app/store.ts'
import { ThreadPaneContainer } from '../../thread-pane/pane/ThreadPaneContainer.tsx'
import { launchClientSubmission } from '../../threads/actions/launch/launchClientSubmission.ts'
import { StaticDndProvider } from '../drag/StaticDndProvider.tsx'
import { acknowledgeSeenThreads } from '../effects/acknowledgeSeenThreads.ts'
import { DraftViewHost } from '../panes/DraftViewHost.tsx'
import { ChatSidebarHeader } from './ChatSidebarHeader.tsx'
import { lacksAgentStatuses, pollMissingAgentStatuses } from './pollMissingAgentStatuses.ts'
import { readBrowserFocus } from './readBrowserFocus.ts'
import { requestChatSidebarTakeOver, runChatSidebarBootstrap } from './runChatSidebarBootstrap.ts'

type Issue = 'upgradeRequired' | 'inUseElsewhere' | 'connection' | null

/**
 * The page in a browser's side panel. Shows one chat at a time, on the host to which the browser extension is
 * connected.
 */
export function ChatSidebarView() {
  const { checked, initialConnectSettled } = useRemoteServerConnection({ autoConnect: false })
  const [issue, setIssue] = useState<Issue>(null)
  useEffect(() => {
    if (!initialConnectSettled) return undefined
    return runChatSidebarBootstrap((outcome) => setIssue(outcome instanceof Error ? 'connection' : outcome))
  }, [initialConnectSettled])
  return (
    <ComposerBrowserKindsProvider value={CHROME_ONLY}>
      <ClientContextCaptureProvider value={readBrowserFocus}>
        <StaticDndProvider>
          <div data-chat-sidebar="" className="flex h-dvh flex-col">
            <BrowserRemoteConnectionGate checkingConnection={!checked} fallback={<Waiting issue={issue} />}>
              <Chats />
            </BrowserRemoteConnectionGate>
          </div>
        </StaticDndProvider>
      </ClientContextCaptureProvider>
    </ComposerBrowserKindsProvider>
  )
}

const CHROME_ONLY = ['chrome'] as const

function Waiting({ issue }: { issue: Issue }) {
  const texts = {
    upgradeRequired: t('Update Quorvane to use it here.'),
    inUseElsewhere: t('The chat is open in another window.'),
    connection: t('Connecting to Quorvane…'),
  }
  return (
    <div className="flex h-full flex-col items-center justify-center gap-3 p-6 text-center text-sm text-muted">
      <p role="status">{texts[issue ?? 'connection']}</p>
      {issue === 'inUseElsewhere' && (
        <Button variant="secondary" onPress={requestChatSidebarTakeOver}>
          {t('Use here')}
        </Button>
      )}
      {issue === 'connection' && <FormError text={t("Quorvane can't be reached. Is it running?")} />}
    </div>
  )
}

function Chats() {
  const server = remoteServers(selectBrowserBridgeServer)
  const key = server && remoteServerConnectionKey(server)
  const threads = useAppStore((state) => state.threads)
  const view = useAppStore((state) => state.view)
  const home = useAppStore(({ projects }) =>
    projects.find((project) => project.remoteServerId === key && isHomeProject(project)),
  )
  const [draftGeneration, setDraftGeneration] = useState(0)
  const chats = useMemo(
    () =>
      threads
        .filter((thread) => thread.remoteServerId === key && thread.presentationMode === 'gui')
        .filter(({ archived, archivedAt }) => !archived && !archivedAt)
        .toSorted((a, b) => (a.updatedAt < b.updatedAt ? 1 : a.updatedAt > b.updatedAt ? -1 : 0)),
    [threads, key],
  )
  const selected = view.kind === 'thread' ? chats.find(({ id }) => id === view.panes[0]) : undefined
  useEffect(() => (key ? pollMissingAgentStatuses(key) : undefined), [key])
  useEffect(acknowledgeSeenThreads, [])

  function startNewChat() {
    if (!home) return
    setDraftGeneration((generation) => generation + 1)
    useAppStore.getState().openDraft(home.id)
  }
  return (
    <>
      <ChatSidebarHeader
        chats={chats}
        selected={selected}
        isDisabled={!key || !home}
        onNewChat={startNewChat}
      />
      <main className="flex min-h-0 flex-1 flex-col">
        {selected ? (
          <ThreadPaneContainer
            key={selected.id}
            threadId={selected.id}
            paneCount={1}
            chatOnly
            onClose={startNewChat}
          />
        ) : home ? (
          <ChatSidebarDraft key={`${key}:${draftGeneration}`} project={home} />
        ) : (
          <div className="grid flex-1 place-items-center">
            <PixelLoader size="lg" />
          </div>
        )}
      </main>
    </>
  )
}

function ChatSidebarDraft({ project }: { project: Project }) {
  const { remoteServerId = '' } = project
  const isDetecting = remoteServers(({ runtime }) => lacksAgentStatuses(runtime[remoteServerId]))
  return (
    <DraftViewHost
      project={project}
      compact
      chatOnly
      submitOnEnter
      {...(isDetecting && { isDetectingAgents: true })}
      onStart={(submission) => launchClientSubmission(project, submission, { preserveActiveGroup: false })}
    />
  )
}
