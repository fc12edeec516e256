/*
 * Gives the steps of sending from a thread their types and passes nearly all of them to notBuilt.
 */
import { notBuilt, notBuiltView } from '../../contracts/notBuilt.ts'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import type { DraftContent } from '../../state/drafts/draftContent.ts'

export type PreparedSubmission = { id: string; segments: PromptSegment[]; isTargetCurrent: () => boolean }
/**
 * Accepts whatever arguments a caller passes and returns the promise from notBuilt, typed with the
 * result that the caller expects.
 */
const missing =
  <Result = void>() =>
  (..._args: unknown[]): Promise<Result> =>
    notBuilt('sending from a thread')
export const createClientSubmission = missing<PreparedSubmission>()
export const dispatchClientSubmission = missing()
/**
 * Unlike its neighbours, this ignores the id and resolves, so callers can await it.
 */
export const discardClientSubmission = async (_id: unknown) => undefined
export const retireClientSubmission = missing()
export const settleClientSubmission = missing()
export const waitForClientSubmission = missing()
export const stageSubmissionAttachments = missing<PromptSegment[]>()
export const ClientSubmissionRecoveryNotice = notBuiltView<{
  kind: 'thread'
  ownerId: string
  pending: boolean
  onRestore: (content: DraftContent, isMerged?: boolean) => void
}>('recovery notice')
