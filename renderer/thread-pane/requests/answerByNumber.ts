import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { digitOf } from '../../frame/util/digitOf.ts'
import { hasWords, segmentsToPromptText } from '../../runtime/values/segments.ts'
import { useAppStore } from '../../state/app/store.ts'
import type { DraftContent } from '../../state/drafts/draftContent.ts'
import { wasBegunBefore } from '../compose/messageBeginnings.ts'

const ANSWERS = '[data-approval-option], [data-question-option]'
/**
 * A number that is sent within this time after a question appeared wasn't meant for it, because nobody can
 * have read the question yet.
 */
const UNREAD_MS = 1000

/**
 * Id of a new request that the user may not have seen when sending a number. The user was notified instead.
 * If the number is sent again, it answers this request.
 */
let newsTold: string | undefined

/**
 * If a message consists only of the number beside an answer, gives that answer and returns `given`. Returns
 * `kept` if that answer can't be given now, so that the number stays in the composer. Returns `message` for
 * any other text, which is then sent to the agent.
 */
export function answerByNumber(threadId: string, content: DraftContent): 'given' | 'kept' | 'message' {
  const number = numberIn(content)
  const dock = document.querySelector(`[data-compose-dock="${CSS.escape(threadId)}"]`)
  const question = dock?.querySelector('[data-runtime-request], [data-message-reply-form]')
  const answers = [...(question?.querySelectorAll<HTMLElement>(ANSWERS) ?? [])]
  // Phones show no numbers beside the answers to a request for permission, so there a number is a normal
  // message.
  if (number === undefined || !answers.some(showsNumber)) return 'message'

  const [request] = useAppStore.getState().runtimeRequestsByThread[threadId] ?? []
  const askedAt = Date.parse(request?.receivedAt ?? '')
  const isNews = Date.now() - askedAt < UNREAD_MS || wasBegunBefore(threadId, askedAt)
  if (request && isNews && request.requestId !== newsTold) {
    newsTold = request.requestId
    toast.info(t('The agent has asked a new question. Press Enter again to answer it.'))
    return 'kept'
  }
  const answer = answers[number - 1]
  if (!answer) {
    toast.info(t('There is no option {number}.', { number: String(number) }))
    return 'kept'
  }
  if (answer.matches(':disabled')) return 'kept'
  press(answer)
  return 'given'
}

function numberIn({ segments, attachments }: DraftContent): number | undefined {
  const isText =
    attachments.length === 0 && segments.every(({ kind }) => kind === 'text') && hasWords(segments)
  const text = isText ? segmentsToPromptText(segments).trim() : ''
  // Some people write "1." or "1)". Without an answer, that message would refuse the request.
  return digitOf(text.replace(/[.)。．、）]$/, '')) || undefined
}

const showsNumber = (answer: HTMLElement) =>
  [...(answer.closest('button, label')?.querySelectorAll('[aria-hidden]') ?? [])].some(
    (marker) => marker.getClientRects().length > 0,
  )

/**
 * Has the same effect as the number and Enter in the question's own form, which choose the
 * answer and then submit it.
 */
function press(answer: HTMLElement): void {
  if (answer.matches('input, textarea')) return answer.focus()
  if (!answer.matches('[data-question-option]')) return answer.click()
  answer.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }))
}
