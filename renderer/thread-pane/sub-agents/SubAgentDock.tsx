/*
 * Collects a thread's sub-agent items, drops the dismissed ones, and splits the rest by kind into
 * docks. If a crew is bound and the dock is on the right, the crossagent section becomes the crew
 * panel; the other sections are plain lists that can be dismissed as a whole. Dismissed ids live
 * in a shared store, keyed by thread, so pressing dismiss in a section filters its items out here
 * on the next render.
 */
import { Bot, Workflow, X } from 'lucide-react'
import { useMemo, useState } from 'react'
import { msg, t } from '../../frame/text/t.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useSubAgentDockDismissStore } from '../../state/docks/dismissedDocks.ts'
import { useThread } from '../../state/selectors/records.ts'
import { selectSubAgentItemIds } from '../../state/selectors/subAgents.ts'
import {
  isCrossagentToolCall,
  isRunningSubAgentToolCall,
  isWorkflowToolCall,
} from '../../state/conversation/items/toolCalls.ts'
import type { RuntimeItem } from '../../state/conversation/items/types.ts'
import { useRuntimeItems } from '../../timeline/useRuntimeItem.ts'
import { ThreadDockSortableProvider } from '../docks/kit/dockContexts.tsx'
import { ThreadDock } from '../docks/kit/ThreadDock.tsx'
import { ThreadDockCountBadge, ThreadDockHeader } from '../docks/kit/ThreadDockHeader.tsx'
import { ThreadDockCollapseButton, ThreadDockIconButton } from '../docks/kit/ThreadDockIconButton.tsx'
import { ThreadDockList } from '../docks/kit/ThreadDockList.tsx'
import { SubAgentDockPlacementToggle } from '../docks/SubAgentDockPlacementToggle.tsx'
import { CrewRunsPanel } from './CrewRunsPanel.tsx'
import { type SubAgentRunProps, SubAgentRunRow } from './SubAgentRunRow.tsx'

const KINDS = ['subagent', 'crossagent', 'workflow'] as const
/**
 * With a crew, its panel comes first, so the members stay at the top and the placement toggle
 * lands there.
 */
const KINDS_WITH_CREW = ['crossagent', 'subagent', 'workflow'] as const
export type SubAgentDockKind = (typeof KINDS)[number]

/**
 * These texts go through `t` on render and not here, because this object is built just once, when
 * the module loads.
 */
const TEXTS = {
  subagent: { title: msg('Sub-agents'), dismiss: msg('Dismiss all sub-agents') },
  crossagent: { title: msg('Crossagent runs'), dismiss: msg('Dismiss all crossagent runs') },
  workflow: { title: msg('Workflows'), dismiss: msg('Dismiss all workflows') },
}

type Props = SubAgentRunProps & { kinds?: readonly SubAgentDockKind[]; showPlacementToggle?: boolean }

/** The agents that work for a thread right now, in a section for each kind. */
export function SubAgentDock({ kinds = KINDS, showPlacementToggle, ...run }: Props) {
  const items = useSubAgentDockEntries(run.threadId)
  // Hooks can't be called conditionally, so the lookup gets undefined instead when no crew panel
  // is wanted. `crew` below is then falsy, as it also is while the thread isn't found.
  const thread = useThread(run.placement === 'right' && run.crewBinding ? run.threadId : undefined)
  // Gives bare rows for all kinds, without docks; `kinds` isn't applied here.
  if (run.registrationOnly) return items.map((item) => <SubAgentRunRow key={item.id} {...run} item={item} />)
  const crew = thread && run.crewBinding && { thread, binding: run.crewBinding }
  // The order comes from these constants, not from `kinds`. The crossagent section survives
  // without items if there is a crew, since its panel also lists the members. For example, a crew
  // with one workflow and no runs gives an empty crossagent section, then the workflow; without a
  // crew, only the workflow is left. A `kinds` that lacks `crossagent` hides the crew panel too.
  return (crew ? KINDS_WITH_CREW : KINDS)
    .filter((kind) => kinds.includes(kind))
    .map((kind) => ({ kind, items: items.filter((item) => kindOf(item) === kind) }))
    .filter((section) => section.items.length > 0 || (crew && section.kind === 'crossagent'))
    .map((section, index) => {
      const hasToggle = showPlacementToggle && index === 0
      const shown =
        crew && section.kind === 'crossagent' ? (
          <CrewRunsPanel
            key={section.kind}
            {...crew}
            runs={section.items}
            showPlacementToggle={hasToggle}
            renderRun={(item, taskOnly) => (
              <SubAgentRunRow key={item.id} {...run} item={item} taskOnly={taskOnly} />
            )}
          />
        ) : (
          <SubAgentRunSection key={section.kind} {...run} {...section} showPlacementToggle={hasToggle} />
        )
      // Later sections are wrapped to switch sorting off; the first uses whatever sorting context
      // surrounds it.
      if (index === 0) return shown
      return (
        <ThreadDockSortableProvider key={section.kind} sortable={false}>
          {shown}
        </ThreadDockSortableProvider>
      )
    })
}

function useSubAgentDockEntries(threadId: string): RuntimeItem[] {
  const ids = useAppStore((state) => selectSubAgentItemIds(state, threadId))
  const dismissed = useSubAgentDockDismissStore((state) => state.dismissedByThread[threadId])
  // The memo keeps the same array until the ids or the dismissals change, so `useRuntimeItems`
  // isn't handed a new one on each render.
  const shownIds = useMemo(() => ids.filter((id) => !dismissed?.has(id)), [ids, dismissed])
  return useRuntimeItems(threadId, shownIds)
}

/**
 * The workflow test comes first, so a call that passes both tests counts as a workflow. A call
 * that passes neither is a sub-agent.
 */
function kindOf({ payload }: RuntimeItem): SubAgentDockKind {
  if (isWorkflowToolCall(payload)) return 'workflow'
  return isCrossagentToolCall(payload) ? 'crossagent' : 'subagent'
}

type SectionProps = Omit<Props, 'kinds'> & { kind: SubAgentDockKind; items: RuntimeItem[] }

function SubAgentRunSection({ kind, items, showPlacementToggle, ...run }: SectionProps) {
  const { threadId, crewBinding, placement = 'composer' } = run
  const [collapsed, setCollapsed] = useState(false)
  const isRight = placement === 'right'
  // Uses `||`, so an empty crew name also falls back to the generic title.
  const title = kind === 'crossagent' && crewBinding ? crewBinding.name || t('Crew') : t(TEXTS[kind].title)
  const count = `${items.filter((item) => !isRunningSubAgentToolCall(item)).length}/${items.length}`
  // Dismissing covers each item of this section, running ones included.
  const ids = items.map(({ id }) => id)
  return (
    <ThreadDock placement={placement} collapsed={collapsed} ariaLabel={title}>
      <ThreadDockHeader
        icon={kind === 'workflow' ? Workflow : Bot}
        title={title}
        countLabel={!isRight && count}
        actions={
          <>
            {showPlacementToggle && <SubAgentDockPlacementToggle placement={placement} />}
            <ThreadDockIconButton
              danger
              label={t(TEXTS[kind].dismiss)}
              onPress={() => useSubAgentDockDismissStore.getState().dismissMany(threadId, ids)}
            >
              <X />
            </ThreadDockIconButton>
            {isRight && (
              <ThreadDockCollapseButton
                collapsed={collapsed}
                label={collapsed ? t('Expand {title}', { title }) : t('Collapse {title}', { title })}
                onPress={() => setCollapsed(!collapsed)}
              />
            )}
          </>
        }
      >
        {isRight && <ThreadDockCountBadge>{count}</ThreadDockCountBadge>}
      </ThreadDockHeader>
      {!collapsed && (
        <ThreadDockList placement={placement} gap="px">
          {items.map((item) => (
            <SubAgentRunRow key={item.id} {...run} item={item} />
          ))}
        </ThreadDockList>
      )}
    </ThreadDock>
  )
}
