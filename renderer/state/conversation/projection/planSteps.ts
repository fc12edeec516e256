import { isRecord } from '../../../contracts/helpers/isRecord.ts'
import type { RuntimeItem } from '../items/types.ts'

export type PlanStepStatus = 'pending' | 'in_progress' | 'completed'
export type PlanStep = { text: string; status: PlanStepStatus }

export type PlanDockState = {
  /** The `plan` item that the steps come from. */
  sourceItemId: string
  itemState: RuntimeItem['state']
  steps: PlanStep[]
  /** The step in progress, otherwise the next one, otherwise the last one. */
  activeIndex: number
  sourceKind: 'steps' | 'plan_text'
}

/** Returns the steps of a plan item, which may be structured or written as a list. */
export function planDockStateOf(item: RuntimeItem | undefined): PlanDockState | undefined {
  if (item?.type !== 'plan') return undefined
  const given = givenSteps(item.payload.steps)
  const steps = given.length > 0 ? given : parsePlanText(item.streams.plan_text ?? '')
  if (steps.length === 0) return undefined
  return {
    sourceItemId: item.id,
    itemState: item.state,
    steps,
    activeIndex: activeStepIndex(steps),
    sourceKind: given.length > 0 ? 'steps' : 'plan_text',
  }
}

/** Whether the agent has given up its plan. A plan that isn't written yet has no `steps` at all. */
export const isEmptiedPlan = ({ type, payload: { steps } }: RuntimeItem): boolean =>
  type === 'plan' && Array.isArray(steps) && steps.length === 0

export function activeStepIndex(steps: readonly PlanStep[]): number {
  const running = steps.findIndex(({ status }) => status === 'in_progress')
  if (running >= 0) return running
  const next = steps.findIndex(({ status }) => status === 'pending')
  return next >= 0 ? next : Math.max(0, steps.length - 1)
}

function givenSteps(steps: unknown): PlanStep[] {
  if (!Array.isArray(steps)) return []
  return steps.flatMap((entry): PlanStep[] => {
    const text = isRecord(entry) && typeof entry.step === 'string' ? normalize(entry.step) : ''
    return text ? [{ text, status: statusOf((entry as { status?: unknown }).status) }] : []
  })
}

function statusOf(status: unknown): PlanStepStatus {
  return status === 'completed' || status === 'in_progress' ? status : 'pending'
}

/** Matches "- text", "2. [x] text" and "[~] text". Other lines are remarks about the plan. */
const stepLine = /^(?:(?:[-*+]|\d+[.)])\s+(?:\[([ xX~>])\]\s+)?|\[([ xX~>])\]\s+)(.*)$/

function parsePlanText(text: string): PlanStep[] {
  return text.split(/\r?\n/).flatMap((line): PlanStep[] => {
    const match = stepLine.exec(line.trim())
    const step = normalize(match?.[3] ?? '')
    return match && step ? [{ text: step, status: statusOfMark(match[1] ?? match[2]) }] : []
  })
}

function statusOfMark(mark: string | undefined): PlanStepStatus {
  if (mark === 'x' || mark === 'X') return 'completed'
  return mark === '~' || mark === '>' ? 'in_progress' : 'pending'
}

const normalize = (text: string) => text.trim().replace(/\s+/g, ' ')
