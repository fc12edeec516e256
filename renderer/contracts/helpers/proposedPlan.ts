import type { RuntimePayload } from '../records/threads/runtimeEvent.ts'
import { type Fields, isRecord } from './isRecord.ts'

/** The agent shows a plan and asks whether to go on with it. */
export function isPlanProposalCall(payload: RuntimePayload): boolean {
  if (typeof payload.name !== 'string' || !/^exit[ _]?plan[ _]?mode$/i.test(payload.name.trim())) return false
  const { status, wasCancelled, wasInterrupted, isUnanswered } = payload
  // The agent got the call wrong, and nobody was shown the plan. It comes again.
  if (status === 'error' && !wasCancelled && !wasInterrupted && !isUnanswered) return false
  return Boolean(planOf(payload) || planFileOf(payload))
}

/** What the user reads of a proposed plan. One that lies in a file may have no words here. */
export const proposedPlan = (payload: RuntimePayload): string | undefined =>
  isPlanProposalCall(payload) ? planOf(payload) : undefined

/** The proposed plan and its file, for another agent to read. */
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
