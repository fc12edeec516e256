/*
 * Shows a call that handed work to another agent, with its title, its status and, once it has
 * settled, its result. The payload decides the kind of run and the title, while a workflow's
 * status comes from a separately loaded run. The status is worked out once and then placed to the
 * right of the title or, in a compact layout, on a second line. A click on the main line opens the
 * other conversation, and a result that is not a workflow's sits behind its own disclosure below.
 */
import { Bot } from 'lucide-react'
import { type ReactNode } from 'react'
import { isWorkflowRunActive } from '../../../contracts/helpers/workflowActivity.ts'
import type { RuntimePayload } from '../../../contracts/records/threads/runtimeEvent.ts'
import { t } from '../../../frame/text/t.ts'
import { useCompactLayout } from '../../../runtime/values/viewport.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { selectChildItemIds } from '../../../state/conversation/projection/childItems.ts'
import { toolCallTitle } from '../../../state/conversation/projection/tools/toolCallTitle.ts'
import { workflowRunView } from '../../../state/conversation/projection/workflow/workflowRunView.ts'
import { argumentsOf, trimmedText } from '../../../state/conversation/items/payload.ts'
import {
  isCrewToolCall,
  isCrossagentToolCall,
  isWorkflowToolCall,
  subAgentTypeOfArgs,
} from '../../../state/conversation/items/toolCalls.ts'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'
import { useItemMarkdownContext } from '../../ItemMarkdownContext.ts'
import { ReasoningTextQuote } from '../ReasoningRow.tsx'
import { LINE, LineButton, LineIcon, LineSeparator, useRowDisclosure } from '../RowLine.tsx'
import { errorMessageOfResult } from '../toolResult/classifyToolResultText.ts'
import { ToolResultView } from '../toolResult/ToolResultView.tsx'
import { toolResultText } from '../tools/readableValue.ts'
import { DeferredDetailPlaceholder } from '../tools/rowBodies.tsx'
import { useDeferredItemDetails } from '../tools/useDeferredItemDetails.ts'
import { toolIcons } from '../tools/toolIcons.ts'
import { CompactToolTitle, FailureMark, ToolRowRightLabel } from '../tools/ToolRowFrame.tsx'
import { SubAgentProgressLine, WorkflowRunSummary } from './runStatus.tsx'
import { subAgentLiveLabel, subAgentProgressChips, subAgentProgressOf } from './subAgentProgress.ts'
import { useWorkflowRun } from './useWorkflowRun.ts'

type RunKind = 'crew' | 'crossagent' | 'subagent'

/** A task that was given to another agent. Opens that agent's conversation. */
export function SubAgentToolCallRow({ threadId, item }: { threadId: string; item: RuntimeItem }) {
  const { payload } = item
  // Select the length and not the list, so that the row depends only on the number of children.
  const childCount = useAppStore((state) => selectChildItemIds(state, threadId, item.id).length)
  const location = useItemMarkdownContext()?.projectLocation
  const isCompact = useCompactLayout()

  // For other calls this is undefined, and so are the arguments below, with which the hook does
  // nothing. The hook still has to be called, and before the return for a missing name.
  const workflow = isWorkflowToolCall(payload) ? workflowRunView(payload) : undefined
  const { run } = useWorkflowRun(
    workflow?.manifestPath && item.id,
    workflow?.manifestPath,
    location,
    workflow?.transcriptDir,
  )
  if (!trimmedText(payload.name)) return null

  // Both conditions are needed: a completed item whose payload still says running is not settled.
  const isSettled = item.state === 'completed' && payload.status !== 'running'
  // A workflow goes on after the call that started it has completed. Until its run is loaded, it
  // counts as live only if the item was observed live, so a workflow from an older conversation
  // does not look as if it were starting.
  const isLiveWorkflow = Boolean(
    workflow?.manifestPath && item.observedLive && (!run || isWorkflowRunActive(run)),
  )
  const isRunning = !isSettled || isLiveWorkflow
  const { title, parts, icon } = toolCallTitle(payload)
  const kind: RunKind = isCrewToolCall(payload)
    ? 'crew'
    : isCrossagentToolCall(payload)
      ? 'crossagent'
      : 'subagent'
  // Leave the result out until the call has settled, so that no partial text is shown as the
  // result.
  const result = isSettled ? toolResultText(payload.result)?.trim() : undefined
  // A loaded run, or a workflow that is still live, is described by the run. Everything else,
  // including an old workflow whose run is not loaded, is described by the payload.
  const status =
    run || isLiveWorkflow ? (
      <span className="flex gap-1.5">
        <WorkflowRunSummary run={run} live={isLiveWorkflow} />
        {/* Show that the run has failed. The call itself has succeeded, because it only starts the run. */}
        {run?.status === 'failed' && <FailureMark />}
        {run?.status === 'cancelled' && t('Cancelled')}
      </span>
    ) : (
      subAgentRowStatusLabel(payload, title, isRunning, childCount, result)
    )
  const task = taskText(payload, title)
  // Only crew and crossagent runs are stacked in a compact layout. The task then takes the place
  // of the title, and type, agent and status move to the line below.
  const isStacked = isCompact && kind !== 'subagent'
  const meta = isStacked && metaLine(payload)
  // Deferred details open the lower block even without a result, because the text can be loaded
  // there on demand. A workflow's result is shown directly only if it is already present.
  return (
    <div>
      <LineButton onClick={() => useAppStore.getState().openSubAgent(threadId, item.id)}>
        <span className="sr-only">{openLabel(kind)}</span>
        <LineIcon icon={isStacked ? Bot : toolIcons[icon]} />
        <CompactToolTitle
          title={isStacked ? task : title}
          titleParts={isStacked ? undefined : parts}
          isRunning={isRunning}
        />
        {!isStacked && (
          <ToolRowRightLabel>{status && <span className="flex">{status}</span>}</ToolRowRightLabel>
        )}
      </LineButton>
      {isStacked && (
        <div className={`${LINE} ms-5.5`}>
          {meta && <span className="truncate">{meta}</span>}
          {meta && status && <LineSeparator />}
          {status}
        </div>
      )}
      {(result || (isSettled && item.detailsDeferred)) && (
        <div className="ms-5.5">
          {workflow && result ? (
            <ToolResultView resultText={result} />
          ) : (
            <SubAgentResultText item={item} kind={kind} />
          )}
        </div>
      )}
    </div>
  )
}

/**
 * Chooses the status for calls that no workflow run describes. The first matching case wins, so a
 * cancelled, paused or interrupted call is named as such even if its payload also reports an
 * error.
 */
function subAgentRowStatusLabel(
  payload: RuntimePayload,
  title: string,
  isRunning: boolean,
  childCount: number,
  result: string | undefined,
): ReactNode {
  const progress = subAgentProgressOf(payload)
  if (isRunning) {
    // A reported count of zero has already become undefined, so the number of child items takes
    // its place.
    const stepCount = progress.stepCount ?? childCount
    const facts = {
      progress,
      liveLabel: subAgentLiveLabel(progress, title),
      stepCount,
      includeStepCount: true,
    }
    // Return false and not an empty progress line: an element counts as present even if it renders
    // nothing, and the caller would draw a separator before it.
    return (
      subAgentProgressChips(facts).length > 0 && (
        <SubAgentProgressLine {...facts} liveClassName="max-w-[28ch]" />
      )
    )
  }
  if (payload.subAgentStatus === 'cancelled' || payload.crossagentStatus === 'cancelled')
    return t('Cancelled')
  if (payload.subAgentStatus === 'paused') return t('Paused')
  if (payload.wasInterrupted === true) return t('Interrupted')
  if (payload.status === 'error') {
    return (
      <span title={result && (errorMessageOfResult(result) ?? result)}>
        <FailureMark />
      </span>
    )
  }
  // A finished call passes no live label and no steps, so only model, effort and tokens can
  // appear. Without these it simply says that it is done.
  return subAgentProgressChips({ progress }).length > 0 ? (
    <SubAgentProgressLine progress={progress} />
  ) : (
    t('Done')
  )
}

function SubAgentResultText({ item, kind }: { item: RuntimeItem; kind: RunKind }) {
  const [isOpen, toggle] = useRowDisclosure()
  // The details are requested only while the disclosure is open. The text must come from the
  // returned item, since the given one may lack its result.
  const details = useDeferredItemDetails(item, isOpen)
  const text = toolResultText(details.item.payload.result)?.trim()
  return (
    <>
      <LineButton isExpanded={isOpen} onClick={toggle}>
        <LineIcon icon={Bot} />
        {kind === 'crew'
          ? t('Crew result')
          : kind === 'crossagent'
            ? t('Crossagent result')
            : t('Sub-agent result')}
      </LineButton>
      {isOpen && details.pending && (
        <DeferredDetailPlaceholder failed={details.failed} retry={details.retry} />
      )}
      {isOpen && !details.pending && text && <ReasoningTextQuote text={text} />}
    </>
  )
}

function openLabel(kind: RunKind): string {
  if (kind === 'crew') return t('Open crew run:')
  return kind === 'crossagent' ? t('Open crossagent run:') : t('Open sub-agent:')
}

/**
 * Splits at a dash with a space on both sides, so hyphenated words stay whole: "Fix tests — Agent
 * · Model" gives "Fix tests" and "Agent · Model".
 */
const nameParts = (payload: RuntimePayload) => (trimmedText(payload.name) ?? '').split(/ [—-] /)

/**
 * Looks for the task in the description, the payload's title and the name without its last part. A
 * name without a dash leaves an empty string there, which is why that step uses || and not ??.
 * Last comes the row's title without its prefix: "Crew (two): Fix tests" becomes "Fix tests".
 */
function taskText(payload: RuntimePayload, title: string): string {
  return (
    trimmedText(argumentsOf(payload).description) ??
    trimmedText(payload.title) ??
    (nameParts(payload).slice(0, -1).join(' - ') ||
      title.replace(/^(?:crossagent|crew)(?: follow-up)?(?: ?\([^)]*\))?:\s*/i, ''))
  )
}

function metaLine(payload: RuntimePayload): string {
  const type = trimmedText(payload.subAgentType) ?? subAgentTypeOfArgs(payload)
  // Splitting gives at least one part, so the last one exists. Only its first two pieces are kept:
  // "Agent · Model · High" gives "Agent" and "Model".
  const agent = nameParts(payload).at(-1)!.split(' · ').slice(0, 2)
  return [type, payload.isSubAgentResume === true && t('Resumed'), ...agent].filter(Boolean).join(' · ')
}
