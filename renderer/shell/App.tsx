/*
 * Shows the connected host's projects and threads, and sends prompts to its agents. `App` renders
 * either `NoHost` or `Sidebar` beside `Main`. The sidebar and the main area don't talk to each
 * other: the sidebar calls actions of the app store, and `Main` chooses what to render from the
 * store's view and focused pane. Text typed in `Composer` goes through `onSend` to `NewThread`,
 * which launches a thread, or to `Conversation`, which sends to an existing one. What the agent
 * does comes back through the store, where each `Row` reads its own item.
 */
import { ArrowUp, ChevronLeft, Plus, Square } from 'lucide-react'
import { type FormEvent, type KeyboardEvent, type ReactNode, useEffect, useState } from 'react'
import { useShallow } from 'zustand/shallow'
import type { Project } from '../contracts/records/projects/project.ts'
import { runtimeRequestPayloadSchema } from '../contracts/records/threads/runtimeEvent.ts'
import { isTurnActiveStatus, type Thread } from '../contracts/records/threads/thread.ts'
import { Button } from '../frame/controls/Button.tsx'
import { PixelLoader } from '../frame/controls/PixelLoader.tsx'
import { Select } from '../frame/controls/select/Select.tsx'
import { AppProvider } from '../frame/provider/AppProvider.tsx'
import { translateErrorMessage } from '../frame/text/describeError.ts'
import { t } from '../frame/text/t.ts'
import { toast } from '../frame/toast/toast.ts'
import { BrowserRemoteConnectionGate } from '../remote/browserClient/BrowserRemoteConnectionGate.tsx'
import { selectBrowserBridgeClientServer } from '../remote/browserClient/selectBoundServer.ts'
import { useRemoteServerConnection } from '../remote/connect/useRemoteServerConnection.ts'
import { useHostAgentStatuses } from '../remote/servers/hostAgents.ts'
import { remoteServerConnectionKey } from '../remote/servers/remoteServerConnectionKey.ts'
import { useRemoteServersStore } from '../remote/servers/store.ts'
import { useAppStore } from '../state/app/store.ts'
import { normalizeThreadConfig } from '../state/config/normalizeThreadConfig.ts'
import { pickAgentKind } from '../state/config/startSelection.ts'
import { useAppHydration } from '../state/hydration/useAppHydration.ts'
import { useFocusedPaneId } from '../state/selectors/panes.ts'
import { useThread } from '../state/selectors/records.ts'
import { useProjectThreads } from '../state/selectors/threads.ts'
import { interruptThread } from '../threads/actions/input/interruptThread.ts'
import { insertSendUserMessage } from '../threads/actions/input/optimisticInputs.ts'
import { resolveThreadRequest } from '../threads/actions/input/resolveThreadRequest.ts'
import { sendPromptToThread } from '../threads/actions/input/sendPromptToThread.ts'
import { launchClientSubmission } from '../threads/actions/launch/launchClientSubmission.ts'
import { isErrorAlreadyShown } from '../threads/actions/outcomes/shownErrors.ts'
import { retainThreadHistory } from '../threads/history/retainThreadHistory.ts'
import { assistantItemText } from '../threads/projection/assistantText.ts'
import { planDockStateOf } from '../threads/projection/planSteps.ts'
import { entryItemIds } from '../threads/projection/timelineEntries.ts'
import { selectTimelineEntries } from '../threads/projection/selectTimelineEntries.ts'
import { toolCallTitle } from '../threads/projection/tools/toolCallTitle.ts'
import type { RuntimeItem, RuntimeRequest } from '../threads/runtime/types.ts'

/*
 * A plain window on the real client, until the real shell takes this file's place: projects and threads on the
 * left, one conversation on the right.
 */

export function App() {
  // Both hooks are called above the gate, so they stay mounted whether the gate shows the fallback
  // or the window.
  const { checked } = useRemoteServerConnection()
  const { initialLoading } = useAppHydration()
  return (
    <AppProvider contentReady={!initialLoading}>
      <BrowserRemoteConnectionGate checkingConnection={!checked} fallback={<NoHost />}>
        <div className="flex h-full bg-content text-sm text-foreground">
          <Sidebar />
          <Main />
        </div>
      </BrowserRemoteConnectionGate>
    </AppProvider>
  )
}

function NoHost() {
  return (
    <main className="grid h-full place-items-center p-6 text-muted">
      {t(
        'This browser is not paired with a host. Press Enter where Quorvane runs, and open the link that it shows.',
      )}
    </main>
  )
}

/**
 * Shared by the handlers for adding a folder, sending, stopping and answering a request. An error
 * that an action has already shown is skipped, so that the user isn't told twice.
 */
function showError(error: unknown) {
  if (!isErrorAlreadyShown(error)) toast.danger(translateErrorMessage(error))
}

function Sidebar() {
  // `filter` builds a new array on each read. `useShallow` compares the elements instead of the
  // array, so unrelated store updates don't count as a change here.
  const projects = useAppStore(useShallow((state) => state.projects.filter(({ disabled }) => !disabled)))
  // Below the `md` width, the lists take the full width at home and are hidden in every other
  // view. `Main` has no switch of its own for this.
  const isHome = useAppStore(({ view }) => view.kind === 'home')
  return (
    // A phone shows either the lists or what was chosen there.
    <nav className={`flex w-64 shrink-0 flex-col bg-sidebar max-md:w-full ${isHome ? '' : 'max-md:hidden'}`}>
      <div className="flex-1 overflow-y-auto p-2">
        {projects.map((project) => (
          <ProjectThreads key={project.id} project={project} />
        ))}
      </div>
      <HostTrouble />
      <AddFolder />
    </nav>
  )
}

/** Why the host can't be worked with right now. */
function HostTrouble() {
  // Selects the message text rather than the runtime entry, so other changes to the entry don't
  // render this again. The result is undefined without a server or a message.
  const message = useRemoteServersStore((state) => {
    const server = selectBrowserBridgeClientServer(state)
    return server && state.runtime[remoteServerConnectionKey(server)]?.message
  })
  // The paragraph stays in the page even without a message, because screen readers announce a
  // status reliably only if its element existed before the text changed.
  return (
    <p role="status" className="px-4 pb-2 text-xs text-warning">
      {message}
    </p>
  )
}

function ProjectThreads({ project }: { project: Project }) {
  const threads = useProjectThreads(project.id)
  // Read without subscribing, since only the actions are needed and they are used in event
  // handlers.
  const { openDraft, openThread } = useAppStore.getState()
  // A pane's id is the id of the thread it shows, so it can be compared with `thread.id` below and
  // passed to `useThread` in `Main`.
  const focusedPaneId = useFocusedPaneId()
  return (
    <section className="mb-3" aria-label={project.name}>
      <div className="flex h-row items-center pl-2 text-xs text-muted">
        <h2 className="min-w-0 flex-1 truncate font-medium">{project.name}</h2>
        <Button
          isIconOnly
          size="sm"
          variant="ghost"
          aria-label={t('New thread in {project}', { project: project.name })}
          onPress={() => openDraft(project.id)}
        >
          <Plus size={16} strokeWidth={1.5} />
        </Button>
      </div>
      {threads.map((thread) => (
        <button
          key={thread.id}
          type="button"
          aria-current={thread.id === focusedPaneId}
          className="flex h-row w-full items-center gap-2 rounded-md px-2 text-left hover:bg-row-hover aria-current:bg-row-active"
          onClick={() => openThread(thread.id)}
        >
          <span className="min-w-0 flex-1 truncate">{thread.title}</span>
          <ThreadMark thread={thread} />
        </button>
      ))}
    </section>
  )
}

/**
 * Shows at most one mark. The statuses that wait for the user are tested first, so that they get
 * words and not the loader, whatever `isTurnActiveStatus` says of them. A thread with nothing
 * going on gets no mark.
 */
function ThreadMark({ thread: { status } }: { thread: Thread }) {
  if (status === 'needs_approval' || status === 'needs_reply') {
    return <span className="text-xs text-warning">{t('Needs you')}</span>
  }
  if (status === 'error') return <span className="text-xs text-danger">{t('Error')}</span>
  return isTurnActiveStatus(status) ? <PixelLoader size="sm" /> : null
}

function AddFolder() {
  const [path, setPath] = useState('')
  const server = useRemoteServersStore(selectBrowserBridgeClientServer)
  async function handleSubmit(event: FormEvent) {
    // Without this, the browser would submit the form itself and load the page again.
    event.preventDefault()
    // A path of spaces counts as empty. Otherwise the trimmed path is sent, so " /srv/app "
    // arrives as "/srv/app".
    if (!server || !path.trim()) return
    try {
      const { runProjectCommand } = useRemoteServersStore.getState()
      await runProjectCommand(remoteServerConnectionKey(server), { kind: 'add-existing', path: path.trim() })
      // Reached only if the command succeeded. After a failure the typed path stays in the field,
      // so the user can correct it.
      setPath('')
    } catch (error) {
      showError(error)
    }
  }
  return (
    <form className="flex gap-2 border-t border-border p-2" onSubmit={(event) => void handleSubmit(event)}>
      <input
        className="h-control min-w-0 flex-1 rounded-md bg-field px-2 placeholder:text-muted"
        aria-label={t('Folder on the host')}
        placeholder={t('Folder on the host')}
        value={path}
        onChange={(event) => setPath(event.target.value)}
      />
      <Button type="submit" variant="secondary" isDisabled={!path.trim()}>
        {t('Add')}
      </Button>
    </form>
  )
}

function Main() {
  const view = useAppStore((state) => state.view)
  const projects = useAppStore((state) => state.projects)
  const focusedPaneId = useFocusedPaneId()
  // A hook can't be skipped, so an empty id is looked up when no pane is focused.
  const thread = useThread(focusedPaneId ?? '')
  // This is false outside a draft and undefined if the draft's project is no longer in the list.
  // Either way, the hint at the end is shown.
  const draftProject = view.kind === 'draft' && projects.find(({ id }) => id === view.projectId)
  // A focused thread wins over a draft. The key mounts a new `Conversation` for each thread, so
  // that text typed for one thread doesn't turn up in the composer of another. The key of
  // `NewThread` does the same for projects.
  if (thread) return <Conversation key={thread.id} thread={thread} />
  if (draftProject) return <NewThread key={draftProject.id} project={draftProject} />
  return (
    <main className="grid flex-1 place-items-center p-6 text-muted">
      {projects.some(({ disabled }) => !disabled)
        ? t('Choose a thread, or start one with + beside a project.')
        : t('Add a folder to start a thread on it.')}
    </main>
  )
}

function NewThread({ project }: { project: Project }) {
  const agents = useHostAgentStatuses(project.remoteServerId, project.location, { installedOnly: true })
  // Stays undefined until the user picks an agent. Until then the suggested kind is worked out
  // again on each render, so it follows `agents` when that list changes.
  const [chosenKind, setChosenKind] = useState<string>()
  const agentKind = chosenKind ?? pickAgentKind(agents, project.lastDraftConfig)
  // Undefined if the list is empty or no longer holds the kind. The composer is then disabled, and
  // `start` does nothing.
  const agent = agents.find(({ kind }) => kind === agentKind)
  async function start(prompt: string) {
    if (!agent) return
    // The project's last draft settings may come from another agent, so they are fitted to the one
    // chosen now.
    const config = normalizeThreadConfig(agent, project.lastDraftConfig)
    const segments = [{ kind: 'text' as const, content: prompt }]
    // A failure is told in the thread itself.
    await launchClientSubmission(project, {
      agentKind: agent.kind,
      config,
      prompt,
      segments,
      presentationMode: 'gui',
    }).catch(() => undefined)
  }
  return (
    <main className="flex min-w-0 flex-1 flex-col">
      <Header title={project.name} />
      <div className="flex flex-1 flex-col justify-center px-6 max-md:px-4">
        <Composer onSend={start} isDisabled={!agent}>
          {agent ? (
            <Select
              aria-label={t('Agent')}
              options={agents.map(({ kind, label }) => ({ id: kind, label }))}
              value={agent.kind}
              onChange={setChosenKind}
            />
          ) : (
            <span className="text-muted">{t('No agent is installed on this host.')}</span>
          )}
        </Composer>
      </div>
    </main>
  )
}

/**
 * Used above both a new thread and a conversation. The back button exists only on narrow screens,
 * where it is the way back to the hidden sidebar.
 */
function Header({ title }: { title: string }) {
  return (
    <header className="flex h-toolbar shrink-0 items-center gap-1 border-b border-border px-4 max-md:px-1">
      <Button
        isIconOnly
        variant="ghost"
        className="md:hidden"
        aria-label={t('Back')}
        onPress={() => useAppStore.getState().openHome()}
      >
        <ChevronLeft size={16} strokeWidth={1.5} />
      </Button>
      <h1 className="truncate font-medium">{title}</h1>
    </header>
  )
}

function Conversation({ thread }: { thread: Thread }) {
  // One entry can stand for several items. The list below flattens the entries into item ids and
  // gives each id its own `Row`.
  const entries = useAppStore((state) => selectTimelineEntries(state, thread.id))
  const requests = useAppStore((state) => state.runtimeRequestsByThread[thread.id])
  const history = useAppStore((state) => state.runtimeHydrationStatus[thread.id])
  // Holds the thread's history for as long as this conversation is mounted. The cleanup gives up
  // the hold, so each retain is paired with one release.
  useEffect(() => {
    const { release } = retainThreadHistory(thread.id)
    return release
  }, [thread.id])

  // Catches its own errors, because `Composer` doesn't wait for the promise or handle its
  // rejection.
  async function send(prompt: string) {
    const segments = [{ kind: 'text' as const, content: prompt }]
    // Inserted before the request is sent, so the user sees the message without waiting for the
    // host.
    const shown = insertSendUserMessage(thread, prompt, segments)
    try {
      await sendPromptToThread(thread.id, prompt, segments)
    } catch (error) {
      showError(error)
    } finally {
      // Runs after success and failure alike. `shown` may be undefined, and then there is nothing
      // to release.
      shown?.releaseUnconsumed()
    }
  }

  return (
    <main className="flex min-w-0 flex-1 flex-col">
      <Header title={thread.title} />
      {/* Counted from the end, so that the newest row stays in sight while it grows. */}
      <div className="flex flex-1 flex-col-reverse overflow-y-auto px-6 max-md:px-4">
        <div className="mx-auto flex w-full max-w-conversation flex-col gap-4 py-6 text-base" role="log">
          {history === 'failed' && <p className="text-danger">{t("The history couldn't be read.")}</p>}
          {entries.flatMap(entryItemIds).map((itemId) => (
            <Row key={itemId} threadId={thread.id} itemId={itemId} />
          ))}
          {thread.status === 'error' && <p className="text-danger">{thread.errorMessage}</p>}
          {requests?.map((request) => (
            <Request key={request.requestId} request={request} />
          ))}
        </div>
      </div>
      <div className="px-6 pb-6 max-md:px-4 max-md:pb-4">
        <Composer onSend={send}>
          {isTurnActiveStatus(thread.status) && (
            <Button variant="secondary" onPress={() => void interruptThread(thread.id).catch(showError)}>
              <Square size={12} fill="currentColor" />
              {t('Stop')}
            </Button>
          )}
        </Composer>
      </div>
    </main>
  )
}

/**
 * Subscribes to a single item, so that text streaming into one row doesn't make the other rows'
 * selectors report a change.
 */
function Row({ threadId, itemId }: { threadId: string; itemId: string }) {
  const item = useAppStore((state) => state.runtimeItemsByIdByThread[threadId]?.[itemId])
  // The id comes from the timeline and the item from another part of the store, so a missing item
  // or thread is tolerated and leaves no row.
  if (!item) return null
  if (item.type === 'user_message') {
    return (
      <div className="max-w-[80%] self-end">
        <p className="rounded-panel bg-content-fill px-3 py-2 whitespace-pre-wrap">{userText(item)}</p>
        {item.payload.clientInputDelivery === 'failed' && (
          <p className="text-right text-xs text-danger">{t('Not sent')}</p>
        )}
      </div>
    )
  }
  if (item.type === 'assistant_message')
    return <p className="whitespace-pre-wrap">{assistantItemText(item)}</p>
  if (item.type === 'reasoning') {
    return <p className="text-sm whitespace-pre-wrap text-muted">{item.streams.reasoning_text}</p>
  }
  if (item.type === 'plan') return <Plan item={item} />
  // Every type not handled above ends up here, so a new item type is shown as a step until it gets
  // a branch of its own.
  return <Step item={item} />
}

function Plan({ item }: { item: RuntimeItem }) {
  // The keys are the step statuses that `planDockStateOf` returns. A new status needs a mark here
  // too. If there is no plan state, the list is empty.
  const marks = { completed: '✓', in_progress: '→', pending: '·' }
  return (
    <ol className="text-sm text-muted">
      {planDockStateOf(item)?.steps.map(({ text, status }) => (
        <li key={text}>
          {marks[status]} {text}
        </li>
      ))}
    </ol>
  )
}

function Step({ item }: { item: RuntimeItem }) {
  const { command, path } = item.payload
  // Takes the first of the two that is a string, and otherwise the title of the tool call. With no
  // command and the path "src/a.ts", the title is "src/a.ts". A command that is a list is passed
  // over.
  const title =
    [command, path].find((value) => typeof value === 'string') ?? toolCallTitle(item.payload).title
  const output = item.streams.command_output
  return (
    <div className="text-sm text-muted">
      <p className="truncate font-mono">{String(title)}</p>
      {output && (
        <pre className="mt-1 max-h-48 overflow-auto rounded-md bg-content-fill p-2 text-xs">{output}</pre>
      )}
    </div>
  )
}

/**
 * Joins the text parts without a separator and treats a part without text as empty: "Fix ", an
 * image and "it" give "Fix it". Content that isn't a list gives an empty string.
 */
function userText({ payload }: RuntimeItem): string {
  const parts = Array.isArray(payload.content) ? (payload.content as { text?: string }[]) : []
  return parts.map((part) => part.text ?? '').join('')
}

function Request({ request: { threadId, requestId, payload } }: { request: RuntimeRequest }) {
  // Without options, the request shows its summary and no buttons.
  const { summary, options = [] } = runtimeRequestPayloadSchema.parse(payload)
  // Sends only the id of the chosen option. The card isn't removed here: it goes when the thread's
  // requests in the store no longer include it. The first option is drawn as the primary button,
  // so the order in the payload matters.
  const answer = (optionId: string) =>
    void resolveThreadRequest(threadId, {
      requestId,
      method: 'requestPermission',
      response: { optionId },
    }).catch(showError)
  return (
    <section className="rounded-panel border border-border p-3" aria-label={summary}>
      <p className="mb-3">{summary}</p>
      <div className="flex flex-wrap gap-2">
        {options.map(({ optionId, label }, index) => (
          <Button
            key={optionId}
            variant={index === 0 ? 'primary' : 'secondary'}
            onPress={() => answer(optionId)}
          >
            {label}
          </Button>
        ))}
      </div>
    </section>
  )
}

function Composer(props: {
  /**
   * Gets the trimmed prompt, never an empty one. The promise is dropped, so the callback must deal
   * with its own failures.
   */
  onSend: (prompt: string) => Promise<void>
  isDisabled?: boolean
  children?: ReactNode
}) {
  const { onSend, isDisabled = false, children } = props
  const [prompt, setPrompt] = useState('')
  // Guards both ways to send. The button is disabled by it, and `send` tests it again because the
  // Enter key doesn't go through the button.
  const canSend = prompt.trim() !== '' && !isDisabled
  function send() {
    if (!canSend) return
    // Empties the field at once, before the host has answered. The next line still sends the typed
    // text, because `prompt` keeps its value from this render.
    setPrompt('')
    void onSend(prompt.trim())
  }
  function handleKeyDown(event: KeyboardEvent) {
    // Shift+Enter is left to the textarea as a line break. While an input method is composing, as
    // for Japanese, Enter confirms the characters and must not send a half-written prompt.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
    // Keeps the textarea from adding a line break to the field. This happens even if there is
    // nothing to send.
    event.preventDefault()
    send()
  }
  return (
    <div
      data-keep-clear-of-toasts
      className="mx-auto w-full max-w-conversation rounded-panel bg-composer p-3"
    >
      <textarea
        className="block w-full resize-none bg-transparent text-base outline-none placeholder:text-muted"
        rows={3}
        autoFocus
        aria-label={t('Ask the agent to do something')}
        placeholder={t('Ask the agent to do something')}
        value={prompt}
        onChange={(event) => setPrompt(event.target.value)}
        onKeyDown={handleKeyDown}
      />
      <div className="mt-2 flex items-center justify-end gap-2">
        {children}
        <Button isIconOnly aria-label={t('Send')} isDisabled={!canSend} onPress={send}>
          <ArrowUp size={16} />
        </Button>
      </div>
    </div>
  )
}
