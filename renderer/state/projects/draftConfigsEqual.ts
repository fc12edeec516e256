import type { DraftSelection } from '../../contracts/records/threads/threadConfig.ts'
import {
  crewBindingsEqual,
  selectionBindingsEqual,
} from '../../contracts/records/threads/threadConfigEquality.ts'

/**
 * Whether two drafts of a new thread agree in all settings that are kept as defaults for the project's next
 * draft. Others, such as enabled tools, only apply to a single thread.
 */
export function draftConfigsEqual(held: DraftSelection | undefined, next: DraftSelection): boolean {
  return (
    held !== undefined &&
    comparedFields.every((field) => held[field] === next[field]) &&
    crewBindingsEqual(held.crew, next.crew) &&
    selectionBindingsEqual(held.selectionBinding, next.selectionBinding)
  )
}

const comparedFields = [
  'agentKind',
  'model',
  'effort',
  'contextSize',
  'fast',
  'thinking',
  'mode',
  'approvalPolicy',
  'approvalsReviewer',
  'sandboxMode',
  'worktreeMode',
] as const satisfies (keyof DraftSelection)[]
