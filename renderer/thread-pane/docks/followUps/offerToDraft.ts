import type { FollowUp } from '../../../contracts/records/threads/runtimeEvent.ts'
import { t } from '../../../frame/text/t.ts'
import { offerUndo } from '../../../frame/toast/offerUndo.ts'
import { trimAroundQuotes } from '../../../runtime/values/segments.ts'
import { addToDraft } from './addToDraft.ts'
import { followUpSegments } from './followUpContent.ts'

/** Offers to add a removed message to the prompt, because its text is no longer shown anywhere else. */
export const offerToDraft = (threadId: string, message: FollowUp, done: string): void =>
  offerUndo(done, () => addToDraft(threadId, trimAroundQuotes(followUpSegments(message))), {
    label: t('Add to prompt'),
  })
