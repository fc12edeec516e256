import type { RuntimePayload } from '../records/threads/runtimeEvent.ts'
import { type Fields, isRecord } from './isRecord.ts'

/** Whether this tool call proposes a plan and asks the user for permission to carry it out. */
export function isPlanProposalCall(payload: RuntimePayload): boolean {
  if (typeof payload.name !== 'string' || !/^exit[ _]?plan[ _]?mode$/i.test(payload.name.trim())) return false
  const { status, wasCancelled, wasInterrupted, isUnanswered } = payload
  // The arguments of this call were invalid, so the user never saw the plan. Ignore the call, because the
  // agent repeats it with valid ones.
  if (status === 'error' && !wasCancelled && !wasInterrupted && !isUnanswered) return false
  return Boolean(planOf(payload) || planFileOf(payload))
}

/** The text of a proposed plan, as the user sees it. Can be empty if the plan is in a file. */
export const proposedPlan = (payload: RuntimePayload): string | undefined =>
  isPlanProposalCall(payload) ? planOf(payload) : undefined

/** Returns the proposed plan and the path of its file as text that another agent can continue from. */
export function planProposalText(payload: RuntimePayload): string | undefined {
  const plan = proposedPlan(payload)
  if (plan === undefined) return undefined
  const path = planFileOf(payload)
  return [path && `@${path}`, plan].filter(Boolean).join('\n')
}

const argumentsOf = ({ args }: RuntimePayload): Fields => (isRecord(args) ? args : {})
const textOf = (value: unknown) => (typeof value === 'string' ? value : '')
const planOf = (payload: RuntimePayload) => textOf(argumentsOf(payload).plan)
const planFileOf = (payload: RuntimePayload) =>
  textOf(argumentsOf(payload).planFilePath) || textOf(argumentsOf(payload).plan_filename)
