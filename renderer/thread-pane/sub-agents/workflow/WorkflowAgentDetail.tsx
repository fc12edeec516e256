/*
 * Shows one agent of a workflow with its state, its facts and its messages. If the transcript's
 * folder and the location are known, `WorkflowAgentChat` reads the messages from the host, puts
 * them in the app's store and renders the entries selected from there. It repeats this while the
 * agent is working. `WorkflowAgentPreview` uses only the agent's own record, and takes over if
 * there is no transcript to read or a read leaves no entries.
 */
import { Bot } from 'lucide-react'
import { type ReactNode, use, useEffect } from 'react'
import { i18n } from '../../../frame/text/i18n.ts'
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import type { WorkflowRunAgent } from '../../../contracts/records/threads/workflowRun.ts'
import { t } from '../../../frame/text/t.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { PanelActivity } from '../../../shell/chrome/PanelActivity.tsx'
import { PanelVisibleContext } from '../../../shell/chrome/panelContexts.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { selectTimelineEntries } from '../../../state/conversation/projection/selectTimelineEntries.ts'
import { RowErrorBoundary } from '../../../timeline/rows/RowErrorBoundary.tsx'
import { TimelineEntryView } from '../../../timeline/rows/TimelineEntryView.tsx'
import { agentFacts, hasFinished, labelWithoutPhase, WorkflowAgentStateIcon } from './workflowAgent.tsx'

const CHAT_POLL_MS = 4000

type Props = {
  agent: WorkflowRunAgent
  transcriptDir: string | undefined
  location: ProjectLocation | undefined
}

/** One agent of a workflow. Key it by the agent's id. */
export function WorkflowAgentDetail({ agent, transcriptDir, location }: Props) {
  const { agentId, lastToolName } = agent
  // For a workflow with a manifest, the activity around this view stays on even while the panel is
  // hidden. The context has the real visibility, so the chat gets a `PanelActivity` of its own
  // that follows it.
  const isVisible = use(PanelVisibleContext)
  const preview = <WorkflowAgentPreview agent={agent} />
  return (
    <section aria-label={agent.label} className="flex min-h-0 min-w-0 flex-1 flex-col gap-1">
      <h3 className="flex items-center gap-2 font-medium">
        <Bot aria-hidden className="size-4 shrink-0 text-muted" />
        <span className="truncate font-mono">{labelWithoutPhase(agent)}</span>
        <WorkflowAgentStateIcon state={agent.state} />
      </h3>
      <p className="text-xs text-muted tabular-nums">{agentFacts(agent, agent.model)}</p>
      {lastToolName && (
        <p className="truncate text-xs text-muted">
          {t('Last tool:')} <span className="font-mono">{lastToolName}</span>
        </p>
      )}
      <div className="mt-1 flex min-h-0 flex-1 flex-col gap-2 overflow-y-auto *:shrink-0">
        {transcriptDir && location ? (
          <PanelActivity visible={isVisible}>
            <WorkflowAgentChat
              transcriptDir={transcriptDir}
              agentId={agentId}
              agentFinished={hasFinished(agent)}
              location={location}
              fallback={preview}
            />
          </PanelActivity>
        ) : (
          preview
        )}
      </div>
    </section>
  )
}

type ChatProps = {
  transcriptDir: string
  agentId: string
  /**
   * Ends the polling and makes sure that no entry is drawn as live.
   */
  agentFinished: boolean
  location: ProjectLocation
  /**
   * Shown once a read has ended, if there are still no entries.
   */
  fallback: ReactNode
}

const nothing = () => undefined

/**
 * Shows an agent's messages. The components that render them read from the app's store, so the messages are
 * added there, under an id that no thread has.
 */
function WorkflowAgentChat({ transcriptDir, agentId, agentFinished, location, fallback }: ChatProps) {
  // Derived from the agent's id alone, so the entries in the store belong to the agent and not to
  // one mounted view.
  const threadId = `wf-agent-chat:${agentId}`
  const entries = useAppStore((state) => selectTimelineEntries(state, threadId))
  // No thread owns these messages, so they would stay in the store if they weren't removed on
  // unmount.
  useEffect(() => () => useAppStore.getState().clearThreadRuntimeEvents(threadId), [threadId])
  const request = { threadId, transcriptDir, agentId, agentFinished, location }
  const { value, error } = useLoaded(
    [request],
    async (signal) => {
      // Each answer replaces the earlier messages. Without the clearing, every poll would apply
      // the events on top of those from the poll before. An aborted read returns before it touches
      // the store, so a late answer can't bring back messages that were already removed.
      const { events } = await callHost('workflowAgentChat', request)
      if (signal.aborted) return false
      useAppStore.getState().clearThreadRuntimeEvents(threadId)
      useAppStore.getState().applyRuntimeEvents(threadId, events)
      return true
    },
    { pollMs: agentFinished ? undefined : CHAT_POLL_MS },
  )
  // An error also counts as read, so that the preview can appear. Before the first read ends,
  // nothing is shown, which keeps the preview from flashing up ahead of the transcript.
  const wasRead = value === true || error !== undefined

  if (entries.length === 0) return wasRead && fallback
  return entries.map((entry, index) => {
    // Only the last entry can still be growing. Of 3 entries, that is index 2, and once the agent
    // has finished, none is live.
    const isLive = !agentFinished && index === entries.length - 1
    return (
      <RowErrorBoundary key={entry.id} threadId={threadId} entry={entry}>
        <TimelineEntryView
          threadId={threadId}
          entry={entry}
          isLive={isLive}
          isTurnActive={!agentFinished}
          isReasoningLive={isLive}
          checkpointRevert={null}
          onHeightChange={nothing}
          onVirtualizerLayoutChange={nothing}
        />
      </RowErrorBoundary>
    )
  })
}

/** Shows what the run's manifest says about an agent whose transcript can't be read. */
function WorkflowAgentPreview({
  agent: { promptPreview, resultPreview, chat = [] },
}: {
  agent: WorkflowRunAgent
}) {
  const heading = (title: string) => <h4 className="text-xs font-medium text-muted">{title}</h4>
  const body = (text: string) => <pre className="text-xs wrap-anywhere whitespace-pre-wrap">{text}</pre>
  // Each part appears only if the record has it. An empty list is hidden by its class, so it adds
  // no gap to the column. The keys include the index, because two messages can have the same time
  // and title.
  return (
    <>
      {promptPreview && (
        <div>
          {heading(t('Prompt'))}
          {body(promptPreview)}
        </div>
      )}
      {resultPreview && (
        <div>
          {heading(t('Result'))}
          {body(resultPreview)}
        </div>
      )}
      {chat.length > 0 && heading(t('Conversation'))}
      <ol className="flex flex-col gap-2 empty:hidden">
        {chat.map(({ role, title, timestamp, text }, index) => (
          <li key={`${index}-${timestamp}-${title ?? role}`}>
            <p className="flex gap-2 text-xs">
              <span className="font-medium capitalize">{role}</span>
              <span className="min-w-0 flex-1 truncate font-mono text-muted">{title}</span>
              <span className="text-muted tabular-nums">{clockTime(timestamp)}</span>
            </p>
            {text && body(text)}
          </li>
        ))}
      </ol>
    </>
  )
}

/**
 * Gives the time of day in the app's language. `Date.parse` returns NaN for text that isn't a
 * date, and then the time is left out instead of being shown as 'Invalid Date'.
 */
function clockTime(timestamp = ''): string | undefined {
  const time = Date.parse(timestamp)
  return Number.isNaN(time) ? undefined : new Date(time).toLocaleTimeString(i18n.locale)
}
