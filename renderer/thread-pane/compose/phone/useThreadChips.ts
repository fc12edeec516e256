/*
 * Gathers the state behind the panels around a thread's composer and reduces it to one small
 * description per chip. Docks come from the surroundings, while usage, background tasks and runs
 * are read through hooks. A key whose panel has nothing to show is left undefined. `useRunKinds`
 * supplies one entry per visible run, from which the three run chips take their counts.
 */
import {
  Activity,
  Bot,
  CircleAlert,
  Download,
  Info,
  KeyRound,
  ListChecks,
  type LucideIcon,
  Network,
  Target,
  TriangleAlert,
  Workflow,
} from 'lucide-react'
import { useShallow } from 'zustand/shallow'
import type { UsageWindow } from '../../../contracts/records/usage/usageSnapshot.ts'
import { agentRequirementOf } from '../../../composer/notices/AgentRequirementNotice.tsx'
import { t } from '../../../frame/text/t.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { useSubAgentDockDismissStore } from '../../../state/docks/dismissedDocks.ts'
import { useThreadBackgroundTasks } from '../../../state/docks/useBackgroundTasksDockStore.ts'
import { selectSubAgentItemIds } from '../../../state/selectors/subAgents.ts'
import { isWorkflowToolCall } from '../../../state/conversation/items/toolCalls.ts'
import { useThreadUsage } from '../../../usage/thread/useThreadUsage.ts'
import { useContextUsageSummary } from '../../docks/context/useContextUsageSummary.ts'
import { countDoneSteps } from '../../docks/TodoDock.tsx'
import type { SubAgentDockKind } from '../../sub-agents/SubAgentDock.tsx'
import type { DockSurroundings } from '../dockSurroundings.ts'
import { needsSignIn } from '../notices/ThreadSignInNotice.tsx'

/** The chips in the row at a phone's composer, in the order in which they are shown. */
export const CHIP_KEYS = [
  'errors',
  'plan',
  'goal',
  'subagent',
  'crossagent',
  'workflow',
  'backgroundTasks',
  'context',
  'usage',
  'auth',
] as const
/**
 * Derived from the list, so a new key there extends this type. The hook returns a partial record,
 * so the compiler doesn't demand a chip for the new key.
 */
export type ChipKey = (typeof CHIP_KEYS)[number]

export type Chip = {
  icon?: LucideIcon
  label: string
  /**
   * `false` means no number, which lets the errors chip write its condition inline: one error
   * shows no count, three show 3.
   */
  count?: string | number | false
  tone?: 'warning' | 'danger'
  /**
   * Set for work in progress: runs, background tasks, a plan with a step under way, or an
   * installation.
   */
  active?: boolean
  /** The usage limits that the chip shows as a ring. */
  meter?: { providerId: string; windows: readonly UsageWindow[]; ringGroup: string | undefined }
}

/** Returns a chip for each panel around the composer that has something to show. */
export function useThreadChips(surroundings: DockSurroundings): Partial<Record<ChipKey, Chip>> {
  const { thread, agentStatus } = surroundings
  const { todoDockState: plan, goalDockState: goal, errorDockStates: errors } = surroundings.docks
  const context = useContextUsageSummary(thread, agentStatus)
  const { snapshot, providerId, ringGroup, label: usageLabel } = useThreadUsage(thread)
  const taskCount = useThreadBackgroundTasks(thread.id).length
  const runs = useRunKinds(thread.id)
  // Builds the chips that exist only while their count is above 0, which is why they are always
  // active.
  const running = (count: number, icon: LucideIcon, label: string) =>
    count > 0 ? { icon, label, count, active: true } : undefined
  const runsOf = (kind: SubAgentDockKind) => runs.filter((each) => each === kind).length
  // The mildest look that fits all entries wins. Two warnings give "Warnings", but a warning next
  // to an entry of another severity gives "Errors", unless both are notices. For an empty list
  // `every` is true and this yields the notice look, which goes unused because the chip is then
  // left out.
  const errorLook: Chip = errors.every(({ isNotice }) => isNotice)
    ? { icon: Info, label: t('Notice') }
    : errors.every(({ severity }) => severity === 'warning')
      ? { icon: TriangleAlert, label: t('Warnings'), tone: 'warning' }
      : { icon: CircleAlert, label: t('Errors'), tone: 'danger' }
  // Checked before the sign-in, so the auth chip asks for one thing at a time: a missing adapter
  // hides the request to sign in.
  const lacksAdapter = agentRequirementOf(agentStatus) !== undefined
  const isInstalling = agentStatus?.isInstalling === true
  return {
    errors: errors.length > 0 ? { ...errorLook, count: errors.length > 1 && errors.length } : undefined,
    plan: plan
      ? {
          icon: ListChecks,
          label: t('Plan'),
          count: `${countDoneSteps(plan)}/${plan.steps.length}`,
          active: plan.steps.some(({ status }) => status === 'in_progress'),
        }
      : undefined,
    goal: goal ? { icon: Target, label: t('Goal') } : undefined,
    subagent: running(runsOf('subagent'), Bot, t('Sub-agents')),
    crossagent: running(runsOf('crossagent'), Network, t('Crossagent runs')),
    workflow: running(runsOf('workflow'), Workflow, t('Workflows')),
    backgroundTasks: running(taskCount, Activity, t('Background tasks')),
    context: context && { label: `${context.headline}: ${context.detail}`, count: context.percentLabel },
    usage: snapshot && {
      label: t('Usage of {label}', { label: usageLabel }),
      meter: { providerId, ringGroup, windows: snapshot.windows },
    },
    auth: lacksAdapter
      ? {
          icon: Download,
          label: t(isInstalling ? 'Installing…' : 'Not installed'),
          ...(isInstalling ? { active: true } : { tone: 'warning' }),
        }
      : needsSignIn(surroundings)
        ? { icon: KeyRound, label: t('Sign in'), tone: 'warning' }
        : undefined,
  }
}

/**
 * Returns the kind of each run that has a payload and wasn't dismissed. Kinds repeat, one entry
 * per run, so that the caller can count them.
 */
function useRunKinds(threadId: string): SubAgentDockKind[] {
  const dismissed = useSubAgentDockDismissStore((state) => state.dismissedByThread[threadId])
  // The selector builds a new array on every call. `useShallow` compares the entries, so two
  // results of `['subagent', 'workflow']` count as equal. Without it, each result would look like
  // a change and cause another render.
  return useAppStore(
    useShallow((state) =>
      selectSubAgentItemIds(state, threadId).flatMap((id): SubAgentDockKind[] => {
        const payload = state.runtimeItemsByIdByThread[threadId]?.[id]?.payload
        if (!payload || dismissed?.has(id)) return []
        // The workflow check comes first, so a workflow call that is also marked as a crossagent
        // run is counted once, as a workflow.
        return [isWorkflowToolCall(payload) ? 'workflow' : payload.isCrossagent ? 'crossagent' : 'subagent']
      }),
    ),
  )
}
