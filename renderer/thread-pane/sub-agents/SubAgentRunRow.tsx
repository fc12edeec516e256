/*
 * Draws one dock row for a sub-agent or a workflow, and tracks the workflow's run along the way.
 * `useTrackedWorkflow` reads the run, registers it as live and dismisses the row some time after
 * the run has finished. The row combines that state with the item's payload to choose its icon,
 * its title and its second line or progress text.
 */
import { Check, RotateCw, X } from 'lucide-react'
import { useEffect } from 'react'
import { findRoleByLabel } from '../../composer/controls/crew/crewEdits.ts'
import { isWorkflowRunActive } from '../../contracts/helpers/workflowActivity.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import type { CrewBinding } from '../../contracts/records/threads/threadConfig.ts'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { t } from '../../frame/text/t.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useSubAgentDockDismissStore } from '../../state/docks/dismissedDocks.ts'
import { selectChildItemIds } from '../../state/conversation/projection/childItems.ts'
import { toolCallTitle } from '../../state/conversation/projection/tools/toolCallTitle.ts'
import { workflowRunView } from '../../state/conversation/projection/workflow/workflowRunView.ts'
import { argumentsOf, trimmedText } from '../../state/conversation/items/payload.ts'
import {
  isCrossagentToolCall,
  isRunningSubAgentToolCall,
  isWorkflowToolCall,
  subAgentTypeOfArgs,
} from '../../state/conversation/items/toolCalls.ts'
import type { RuntimeItem } from '../../state/conversation/items/types.ts'
import { useThreadLiveWorkflowStore } from '../../threads/workflows/useThreadLiveWorkflowStore.ts'
import { SubAgentProgressLine, WorkflowRunSummary } from '../../timeline/rows/subAgentRun/runStatus.tsx'
import {
  subAgentLiveLabel,
  subAgentProgressOf,
  subAgentRowTitleMeta,
} from '../../timeline/rows/subAgentRun/subAgentProgress.ts'
import { useWorkflowRun } from '../../timeline/rows/subAgentRun/useWorkflowRun.ts'
import type { ThreadDockPlacement } from '../docks/kit/dockContexts.tsx'
import { ThreadDockRow } from '../docks/kit/ThreadDockList.tsx'
import { openSubAgentPanel } from './openSubAgentPanel.ts'

export type SubAgentRunProps = {
  threadId: string
  /**
   * Without a location, a workflow is neither registered as live nor marked as ended.
   */
  projectLocation?: ProjectLocation
  crewBinding?: CrewBinding | undefined
  /** Renders nothing, but still tracks workflows. */
  registrationOnly?: boolean
  /**
   * With 'right', a click opens the panel directly. With any other value, or none, it sends a
   * request through the store, and the watcher in the pane decides where the sub-agent opens.
   */
  placement?: ThreadDockPlacement
}

/**
 * How long the row of a finished workflow stays before it is dismissed.
 */
const FINISHED_WORKFLOW_LINGER_MS = 1500

export function SubAgentRunRow(props: SubAgentRunProps & { item: RuntimeItem; taskOnly?: boolean }) {
  const { threadId, item, taskOnly, projectLocation } = props
  const { id, payload } = item
  // This has to stay above the early return. Hooks must run on every render, and rows that draw
  // nothing, because of `registrationOnly` or a missing name, still have to track their workflow.
  const workflow = useTrackedWorkflow(threadId, item, projectLocation)
  const childCount = useAppStore((state) => selectChildItemIds(state, threadId, id).length)
  const name = trimmedText(payload.name)
  if (props.registrationOnly || !name) return null

  const isRight = props.placement === 'right'
  const isRunning = isRunningSubAgentToolCall(item) || workflow.isLive
  const isCrossagent = isCrossagentToolCall(payload)
  const description = trimmedText(argumentsOf(payload).description)
  const ownTitle = trimmedText(payload.title)
  const title = description ?? toolCallTitle(payload, { bareAgentTitle: true }).title
  const subAgentType = trimmedText(payload.subAgentType) ?? subAgentTypeOfArgs(payload)
  const progress = subAgentProgressOf(payload)
  // The step count falls back to the number of child items in the store. If no count is reported
  // and there are 4 children, it is 4, but a reported 0 stays 0.
  const facts = {
    progress,
    liveLabel: subAgentLiveLabel(progress, title),
    stepCount: progress.stepCount ?? childCount,
  }
  // Only rows on the right can have a second line. Workflows with a manifest and `taskOnly` rows
  // are left out. If `meta` is set, it takes the place of the progress line below.
  const lines =
    isRight && !workflow.hasManifest && !taskOnly
      ? subAgentRowTitleMeta({
          ...facts,
          title: isCrossagent && ownTitle ? name : title,
          isDescription: description !== undefined,
          isCrossagent,
          subAgentType,
          isRunning,
        })
      : undefined
  // The type 'Reviewer' with the title 'Check the tests' gives 'Reviewer: Check the tests' if the
  // crew has that role. If the title is itself 'Reviewer', no role is looked up, which avoids
  // 'Reviewer: Reviewer'.
  const role =
    !isRight && isCrossagent && subAgentType !== title
      ? findRoleByLabel(props.crewBinding?.roles ?? [], subAgentType)
      : undefined
  // When a second line or `taskOnly` applies, the text that describes the task is preferred, and
  // `title` is the last resort. The dismiss label keeps using `title`, so it can differ from the
  // text shown.
  const shown =
    taskOnly || lines?.meta
      ? (description ?? ownTitle ?? lines?.title ?? progress.description ?? title)
      : role
        ? `${role.label}: ${title}`
        : title
  return (
    <ThreadDockRow
      title={shown}
      className={isRunning ? (isRight ? '' : 'bg-accent-soft') : 'text-muted'}
      onClick={() =>
        isRight
          ? openSubAgentPanel(threadId, id, projectLocation ?? null)
          : useAppStore.getState().openSubAgent(threadId, id)
      }
      action={<X />}
      actionLabel={t('Dismiss {title}', { title })}
      actionTitle={t('Dismiss')}
      onAction={() => useSubAgentDockDismissStore.getState().dismiss(threadId, id)}
    >
      {isRunning ? (
        <PixelLoader size="xs" />
      ) : (
        <Check aria-label={t('Finished')} className="size-3.5 shrink-0" />
      )}
      {isCrossagent && payload.isSubAgentResume === true && (
        <RotateCw aria-label={t('Resumed')} className="size-3 shrink-0 text-muted" />
      )}
      <span className="min-w-0 flex-1 py-1">
        <span className="block truncate">{shown}</span>
        {lines?.meta && <span className="block truncate text-2xs text-muted">{lines.meta}</span>}
      </span>
      {workflow.run || workflow.isLive ? (
        <WorkflowRunSummary run={workflow.run} live={workflow.isLive} />
      ) : (
        !lines?.meta && (
          <SubAgentProgressLine
            {...(isRunning ? facts : { progress })}
            // The line above already shows the model, so add only the number of tokens.
            {...(taskOnly && { progress: { tokens: progress.tokens } })}
            includeStepCount={isRunning}
            className="max-w-[45%] overflow-hidden text-2xs text-muted"
            liveClassName="max-w-[20ch]"
          />
        )
      )}
    </ThreadDockRow>
  )
}

/** A workflow outlives the tool call that started it, so only the state of its run says when it has ended. */
function useTrackedWorkflow(threadId: string, item: RuntimeItem, location: ProjectLocation | undefined) {
  const { id: itemId, payload, observedLive } = item
  const view = isWorkflowToolCall(payload) ? workflowRunView(payload) : undefined
  const { manifestPath, transcriptDir } = view ?? {}
  // For items that aren't workflows, the hook still runs, but with neither an id nor a path.
  const { run } = useWorkflowRun(manifestPath && itemId, manifestPath, location, transcriptDir)
  // A run that hasn't been read yet is `null` and doesn't count as finished, so an observed
  // workflow is live until its run proves otherwise.
  const isFinished = run !== null && !isWorkflowRunActive(run)
  // Depends on `isFinished` instead of `run`, so reading the finished run again doesn't restart
  // the timer. Unmounting the row cancels the dismissal.
  useEffect(() => {
    if (!isFinished) return undefined
    const { dismiss } = useSubAgentDockDismissStore.getState()
    const timer = setTimeout(() => dismiss(threadId, itemId), FINISHED_WORKFLOW_LINGER_MS)
    return () => clearTimeout(timer)
  }, [isFinished, threadId, itemId])
  // There is no cleanup, so the workflow stays registered when the row unmounts. Items without
  // `observedLive` are skipped here and are never reported as live below.
  useEffect(() => {
    if (!manifestPath || !location || !observedLive) return
    const { register, markTerminal } = useThreadLiveWorkflowStore.getState()
    if (isFinished) markTerminal(threadId, itemId)
    else register({ threadId, itemId, manifestPath, location, transcriptDir })
  }, [isFinished, threadId, itemId, manifestPath, location, transcriptDir, observedLive])
  return {
    run,
    hasManifest: Boolean(manifestPath),
    isLive: Boolean(manifestPath && observedLive && !isFinished),
  }
}
