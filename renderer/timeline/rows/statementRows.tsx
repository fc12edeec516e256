/*
 * Renders the timeline rows that state something about a conversation: plan steps, a compaction, a
 * proposed plan, a failure, or a switch of model or agent. The content comes mostly from the
 * item's payload, and an item counts as running until its state is completed. Several rows return
 * null when their data is missing, so a caller can mount them without checking first. The two
 * switch rows differ only in the payload fields they name and in how they look up labels, and
 * leave the rest to a shared row.
 */
import {
  ArrowRightLeft,
  Check,
  Circle,
  CircleAlert,
  CircleDot,
  ClipboardList,
  FoldVertical,
  ListChecks,
} from 'lucide-react'
import { agentLabel } from '../../agents/agentLabel.ts'
import { usePulsingPathsRef } from '../../agents/icon/useAnimationClock.ts'
import { resolvePresentationCapabilities } from '../../agents/presentationStatus.ts'
import { useHostAgentStatusLists } from '../../agents/statuses/hostAgentStatuses.ts'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { describeAgentFailure } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useThread } from '../../state/selectors/records.ts'
import { selectPastFailure } from '../../thread-pane/compose/errorDockStates.ts'
import { planDockStateOf, type PlanStepStatus } from '../../state/conversation/projection/planSteps.ts'
import { argumentsOf, firstText } from '../../state/conversation/items/payload.ts'
import type { RuntimeItem } from '../../state/conversation/items/types.ts'
import { FilePathChip } from '../markdown/FilePathChip.tsx'
import { InlineMarkdown } from '../markdown/InlineMarkdown.tsx'
import { MarkdownOrPlainText } from '../markdown/MarkdownOrPlainText.tsx'
import { withoutInlineMarks } from '../markdown/text/inlineMarks.ts'
import { LINE, LINE_BODY, LineButton, LineIcon, StatementRow, useRowDisclosure } from './RowLine.tsx'
import { ShimmerLabel } from './ShimmerLabel.tsx'
import { useDeferredItemDetails } from './tools/useDeferredItemDetails.ts'
import { useAgentOfKind } from './useAgentOfKind.ts'

type Props = { item: RuntimeItem }

export function PlanStepsRow({ item }: Props) {
  // An item that yields no plan and a plan with no steps are treated alike: the row disappears.
  const plan = planDockStateOf(item)
  if (!plan?.steps.length) return null
  return (
    <div className="flex gap-1 text-chat-meta">
      <LineIcon icon={ListChecks} className="mt-1.25 text-muted" />
      <ol className="min-w-0 flex-1">
        {plan.steps.map(({ text, status }, index) => {
          // Completion wins over the active index, so a completed step is muted even if the index
          // points to it. Of the others, only the active step gets a background.
          const look =
            status === 'completed' ? 'text-muted' : index === plan.activeIndex ? 'bg-content-fill' : ''
          return (
            <li key={index} className={`flex min-h-6 items-center gap-2 rounded-sm px-1.5 ${look}`}>
              <PlanStepStatusIcon status={status} isRunning={item.state !== 'completed'} />
              <span title={withoutInlineMarks(text)} className="truncate">
                <InlineMarkdown text={text} />
              </span>
            </li>
          )
        })}
      </ol>
    </div>
  )
}

/**
 * Draws a check, a circle or a sign of progress. Any status other than completed and in_progress
 * is drawn as still to do, and isRunning matters only for a step in progress.
 */
export function PlanStepStatusIcon({ status, isRunning }: { status: PlanStepStatus; isRunning: boolean }) {
  if (status === 'completed')
    return <LineIcon icon={Check} role="img" aria-label={t('Done')} className="text-muted" />
  if (status !== 'in_progress') {
    return (
      <LineIcon icon={Circle} role="img" aria-label={t('To do')} className="p-px text-muted opacity-60" />
    )
  }
  // Show no moving icon for a step that its turn has left unfinished: it isn't running any more.
  if (!isRunning) return <LineIcon icon={CircleDot} role="img" aria-label={t('In progress')} />
  return (
    <span className="flex size-3.5 shrink-0 items-center justify-center">
      <PixelLoader size="xs" />
    </span>
  )
}

export function CompactionRow({ item }: Props) {
  const isRunning = item.state !== 'completed'
  // Call the hook before the early return below: an item goes from running to completed while
  // mounted, and React needs the same hooks on each render.
  const icon = usePulsingPathsRef(isRunning)
  if (!isRunning) {
    // The summary may stand in the payload itself or in its arguments, and the payload itself
    // wins. With neither, the row falls back to a fixed sentence.
    const summary = firstText(item.payload, 'summary') ?? firstText(argumentsOf(item.payload), 'summary')
    return (
      <StatementRow icon={FoldVertical}>
        {summary ? <InlineMarkdown text={summary} /> : t('Conversation compacted')}
      </StatementRow>
    )
  }
  return (
    <div className={LINE}>
      <LineIcon ref={icon} icon={FoldVertical} />
      <ShimmerLabel isRunning>{t('Compacting the conversation…')}</ShimmerLabel>
    </div>
  )
}

export function PlanProposalRow({ item: known }: Props) {
  // Passes true where a collapsible row would pass its open state, because the plan is shown
  // without a click. Everything below must read the returned item, not the known one, whose
  // details may still be deferred.
  const { item } = useDeferredItemDetails(known, true)
  const isRunning = item.state !== 'completed'
  const icon = usePulsingPathsRef(isRunning)
  const args = argumentsOf(item.payload)
  const [plan, path] = [firstText(args, 'plan'), firstText(args, 'planFilePath', 'plan_filename')]
  // A running proposal keeps its heading even before there is a plan or a path. Once it has
  // completed with neither, there is nothing to show.
  if (!plan && !path && !isRunning) return null
  return (
    <div className="flex flex-col items-start gap-1">
      <div className={LINE}>
        <LineIcon ref={icon} icon={ClipboardList} />
        <ShimmerLabel isRunning={isRunning}>{t('Proposed plan')}</ShimmerLabel>
      </div>
      {plan && (
        <div className="w-full rounded-md border border-border px-4 py-3">
          <MarkdownOrPlainText text={plan} />
        </div>
      )}
      {path && <FilePathChip path={path} />}
    </div>
  )
}

/** Shows why a message got no answer, once the area above the composer no longer shows it. */
export function FailureRow({ threadId, item }: Props & { threadId: string }) {
  const failure = useAppStore((state) => selectPastFailure(state, threadId, item.id))
  const [isExpanded, toggle] = useRowDisclosure()
  if (!failure) return null
  // The closed row shows only the summary. The open one repeats it above the details, because the
  // line in the button is truncated.
  const { summary, details } = describeAgentFailure(failure.message)
  return (
    <div>
      <LineButton isExpanded={isExpanded} onClick={toggle}>
        <LineIcon icon={CircleAlert} className="text-danger" />
        <span className="truncate">
          <InlineMarkdown text={summary} />
        </span>
      </LineButton>
      {isExpanded && (
        <p className={`${LINE_BODY} text-chat-meta wrap-anywhere whitespace-pre-wrap text-muted select-text`}>
          <InlineMarkdown text={details ? `${summary}\n${details}` : summary} />
        </p>
      )}
    </div>
  )
}

export function ModelSwitchRow({ threadId, item }: Props & { threadId: string }) {
  const thread = useThread(threadId)
  const { windows, wsl } = useHostAgentStatusLists(thread?.remoteServerId)
  // The model may have been changed before the thread's current agent took over, so also search the models of
  // other agents.
  const models = [...windows, ...wsl]
    .toSorted((a, b) => Number(b.kind === thread?.agentKind) - Number(a.kind === thread?.agentKind))
    .flatMap(({ capabilities }) => resolvePresentationCapabilities(capabilities, 'gui').models)
  // The lookup takes the first model with a matching id. The sort above puts the thread's current
  // agent first, so its label wins when two agents offer the same id.
  return (
    <SwitchRow
      item={item}
      fields={['fromModel', 'toModel']}
      labelOf={(id) => models.find((model) => model.id === id)?.label}
    />
  )
}

/**
 * Works like the model switch, but the ids are agent kinds and the labels come from the agents
 * themselves.
 */
export function ProviderHandoffRow({ threadId, item }: Props & { threadId: string }) {
  const agentOf = useAgentOfKind(useThread(threadId))
  return (
    <SwitchRow
      item={item}
      fields={['fromAgentKind', 'toAgentKind']}
      labelOf={(kind) => agentLabel(kind, (one) => agentOf(one)?.label)}
    />
  )
}

/**
 * Builds the sentence for both kinds of switch. The order of the fields matters: the first names
 * the old value, the second the new one.
 */
function SwitchRow({
  item,
  fields,
  labelOf,
}: Props & { fields: string[]; labelOf: (id: string) => string | undefined }) {
  // An id without a known label is shown as it is: if labelOf finds nothing for "model-a", the row
  // says "model-a". A missing id stays undefined and hides the row below.
  const [fromLabel, toLabel] = fields.map((field) => {
    const id = firstText(item.payload, field)
    return id && (labelOf(id) ?? id)
  })
  // The sentence needs both ends, so a switch with only one of them is not shown.
  if (!fromLabel || !toLabel) return null
  return (
    // When the next prompt is scrolled to the top, a few pixels of this row stay visible above it. With the
    // padding, these pixels don't contain parts of letters.
    <div className="pb-1.5">
      <StatementRow icon={ArrowRightLeft}>
        {t('Switched from {fromLabel} to {toLabel}', { fromLabel, toLabel })}
      </StatementRow>
    </div>
  )
}
