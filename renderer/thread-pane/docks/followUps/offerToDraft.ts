import type { FollowUp } from '../../../contracts/records/threads/runtimeEvent.ts'
import { t } from '../../../frame/text/t.ts'
import { offerUndo } from '../../../frame/toast/offerUndo.ts'
import { trimAroundQuotes } from '../../../runtime/values/segments.ts'
import { addToDraft } from './addToDraft.ts'
import { followUpSegments } from './followUpContent.ts'

/** For a message that no longer waits for the agent: it stands nowhere else. */
export const offerToDraft = (threadId: string, message: FollowUp, done: string): void =>
  offerUndo(done, () => addToDraft(threadId, trimAroundQuotes(followUpSegments(message))), {
    label: t('Add to prompt'),
  })
