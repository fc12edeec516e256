/*
 * Shows the agent's plan as a list of steps with a count of those done, either as a panel above
 * the composer or as a card at the side. The parent owns the collapsed state and the plan itself,
 * and this component reports toggles and dismissal through callbacks. After the relevant changes,
 * an effect scrolls the active step into view inside the list.
 */
import { Circle, CircleCheck, CircleDot, ListChecks, X } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { AnimatedCounter } from '../../frame/controls/AnimatedNumber.tsx'
import { msg, t } from '../../frame/text/t.ts'
import type { PlanDockState } from '../../state/conversation/projection/planSteps.ts'
import type { ThreadDockPlacement } from './kit/dockContexts.tsx'
import { InlineMarkdown } from '../../timeline/markdown/InlineMarkdown.tsx'
import { withoutInlineMarks } from '../../timeline/markdown/text/inlineMarks.ts'
import { ThreadDock } from './kit/ThreadDock.tsx'
import { ThreadDockHeader } from './kit/ThreadDockHeader.tsx'
import { ThreadDockCollapseButton, ThreadDockIconButton } from './kit/ThreadDockIconButton.tsx'
import { ThreadDockList, ThreadDockListItem } from './kit/ThreadDockList.tsx'
import { ThreadDockProgressRing } from './kit/ThreadDockProgressRing.tsx'
import { SubAgentDockPlacementToggle } from './SubAgentDockPlacementToggle.tsx'

type Props = {
  state: PlanDockState
  placement: ThreadDockPlacement
  collapsed: boolean
  showPlacementToggle?: boolean
  onCollapsedChange: (collapsed: boolean) => void
  onRetire: () => void
}

/**
 * Holds untranslated labels. `t(label)` translates them on each render, so the table itself
 * doesn't depend on the language.
 */
const STEP_MARKS = {
  pending: { Icon: Circle, label: msg('To do'), tone: 'text-muted' },
  in_progress: { Icon: CircleDot, label: msg('In progress'), tone: 'text-accent' },
  completed: { Icon: CircleCheck, label: msg('Done'), tone: 'text-muted' },
}

export const countDoneSteps = ({ steps }: PlanDockState): number =>
  steps.filter(({ status }) => status === 'completed').length

/** The agent's plan as a checklist. Collapsed, it shows what is being worked on. */
export function TodoDock({
  state,
  placement,
  collapsed,
  showPlacementToggle,
  onCollapsedChange,
  onRetire,
}: Props) {
  const { steps, activeIndex, sourceItemId } = state
  const activeRow = useRef<HTMLLIElement>(null)
  // Runs when the list is opened, another plan arrives, the active step moves or the number of
  // steps changes. Other renders leave the list where the user scrolled it. Collapsed, there are
  // only a few rows, so nothing is scrolled.
  useEffect(() => {
    if (!collapsed && activeRow.current) revealInList(activeRow.current)
  }, [collapsed, sourceItemId, activeIndex, steps.length])
  // Has to follow the hooks, which must run on every render. It also keeps the percentage below
  // from dividing by zero.
  if (steps.length === 0) return null

  // The card shows its count beside a progress ring, lets the header itself toggle the list, and
  // puts the collapse button last. Above the composer, the count is the header's label and the
  // dismiss button comes last.
  const isCard = placement === 'right'
  const doneCount = countDoneSteps(state)
  const counter = <AnimatedCounter value={doneCount} total={steps.length} />
  const toggle = () => onCollapsedChange(!collapsed)
  const collapseButton = (
    <ThreadDockCollapseButton
      collapsed={collapsed}
      label={collapsed ? t('Expand the plan') : t('Collapse the plan')}
      onPress={toggle}
    />
  )
  return (
    <ThreadDock placement={placement} collapsed={collapsed} ariaLabel={t('Plan')}>
      <ThreadDockHeader
        icon={ListChecks}
        title={t('Plan')}
        countLabel={!isCard && counter}
        collapse={isCard ? { collapsed, onToggle: toggle } : undefined}
        actions={
          <>
            {showPlacementToggle && <SubAgentDockPlacementToggle placement={placement} />}
            {!isCard && collapseButton}
            <ThreadDockIconButton danger label={t('Hide the plan')} onPress={onRetire}>
              <X />
            </ThreadDockIconButton>
            {isCard && collapseButton}
          </>
        }
      >
        {isCard && (
          <span className="ml-auto flex items-center gap-1.5 self-center text-2xs text-muted">
            <ThreadDockProgressRing
              size={15}
              radius={5.5}
              percent={Math.round((doneCount / steps.length) * 100)}
            />
            {counter}
          </span>
        )}
      </ThreadDockHeader>
      <ThreadDockList placement={placement} collapsed={collapsed} gap={isCard ? '0.5' : 'none'}>
        {steps.map(({ text, status }, index) => {
          const isActive = index === activeIndex
          // Collapsed, the active step stays, and so does each other step in progress. With the
          // statuses completed, in_progress, pending and an active index of 1, only the second row
          // is left.
          if (collapsed && !isActive && status !== 'in_progress') return null
          const { Icon, label, tone } = STEP_MARKS[status]
          // Joins the plan's source item with the position, because the key needs no more than a
          // stable place within one plan. A plan from another item gets new rows.
          const rowKey = `${sourceItemId}:${index}`
          return (
            <ThreadDockListItem
              key={rowKey}
              ref={isActive ? activeRow : undefined}
              rowKey={rowKey}
              title={withoutInlineMarks(text)}
              isActive={isActive}
              isDone={status === 'completed'}
            >
              <Icon role="img" aria-label={t(label)} className={`mx-px size-3.5 shrink-0 ${tone}`} />
              <span className="truncate">
                <InlineMarkdown text={text} />
              </span>
            </ThreadDockListItem>
          )
        })}
      </ThreadDockList>
    </ThreadDock>
  )
}

/** Scrolls only the plan's list, because its container may show something else that the user is reading. */
function revealInList(row: HTMLElement): void {
  // Takes the row's direct parent to be the element that scrolls. A wrapper between the two would
  // make this scroll the wrong element.
  const list = row.parentElement!
  const [{ top, bottom }, frame] = [row.getBoundingClientRect(), list.getBoundingClientRect()]
  // Moves just far enough to show the row, and not at all if it is already in view. With a list
  // from 100 to 300, a row from 320 to 344 gives 0 + 44 and scrolls down by 44, while a row from
  // 80 to 104 gives -20 + 0 and scrolls up by 20.
  list.scrollTop += Math.min(0, top - frame.top) + Math.max(0, bottom - frame.bottom)
}
