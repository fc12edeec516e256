import { msg } from '../../frame/text/t.ts'

/** What notifications say about a thread. */
export const OUTCOME_WORDS = {
  finished: msg('Finished'),
  needs_approval: msg('Needs your approval'),
  needs_reply: msg('Waiting for your answer'),
  error: msg('Failed'),
}
