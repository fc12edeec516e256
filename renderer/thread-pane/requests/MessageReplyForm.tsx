import { useMemo, useRef, useState } from 'react'
import { useShallow } from 'zustand/shallow'
import { valueAtPath } from '../../contracts/helpers/valueAtPath.ts'
import { t } from '../../frame/text/t.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useThread } from '../../state/selectors/records.ts'
import { outcomeOf } from '../../threads/actions/input/deliverThreadInput.ts'
import { sendWithoutDraft } from '../compose/sendWithoutDraft.ts'
import { projectThreadReplyForms } from '../../state/conversation/projection/projectThreadReplyForms.ts'
import { buildQuestionAnswerRecord, type ReplyForm } from '../../state/conversation/projection/replyForms.ts'
import { useRuntimeItem } from '../../timeline/useRuntimeItem.ts'
import { reportCommandFailure } from '../../threads/actions/outcomes/reportCommandFailure.ts'
import { ThreadDock } from '../docks/kit/ThreadDock.tsx'
import { dropRequestDraft } from './formKit/useRequestDraft.ts'
import { QuestionForm } from './questions/QuestionForm.tsx'
import { useQuestionFormController } from './questions/useQuestionFormController.ts'
import { parseUserInputQuestions } from './questions/userInputForm.ts'

/** Shows the newest of the agent's open questions. Older ones follow once it is answered. */
export function MessageReplies({ threadId }: { threadId: string }) {
  const [itemId = '', replyState] = useAppStore(
    useShallow((state) => {
      const { pendingIds, replyStates } = projectThreadReplyForms(state, threadId)
      const newest = pendingIds.at(-1)
      return [newest, newest && replyStates.get(newest)]
    }),
  )
  const form = useRuntimeItem(threadId, itemId)?.payload.replyForm as ReplyForm | undefined
  return (
    form && (
      <MessageReplyForm
        key={itemId}
        threadId={threadId}
        itemId={itemId}
        form={form}
        isReplied={Boolean(replyState)}
      />
    )
  )
}

/** Stays mounted while the reply is being sent, so that the answers are still there if that fails. */
function MessageReplyForm(props: { threadId: string; itemId: string; form: ReplyForm; isReplied: boolean }) {
  const { threadId, itemId, form } = props
  const thread = useThread(threadId)
  const questions = useMemo(
    () =>
      parseUserInputQuestions(
        form.questions.map((question) => ({ ...question, header: question.question })),
        'question',
      ),
    [form],
  )
  const controller = useQuestionFormController({ questions }, threadId, itemId)
  const [phase, setPhase] = useState<'open' | 'sending' | 'sent'>('open')
  const isSending = useRef(false)
  if (questions.length === 0 || phase === 'sent' || props.isReplied) return null

  async function send(response: unknown) {
    const given = questions.map(({ id }) => valueAtPath(response, ['answers', id]))
    const answers = given.map((answer) => (typeof answer === 'string' ? answer.trim() : ''))
    if (isSending.current || answers.includes('')) return
    isSending.current = true
    setPhase('sending')
    const prompt = questions.map(({ question }, index) => `${question}\n${answers[index]}`).join('\n\n')
    const questionAnswer = { ...buildQuestionAnswerRecord(form, answers), sourceItemId: itemId }
    const onLost = () => setPhase('open')
    const outcome = await outcomeOf(sendWithoutDraft(threadId, prompt, { questionAnswer, onLost }))
    isSending.current = false
    if (outcome.kind === 'accepted') dropRequestDraft(threadId, itemId)
    if (outcome.kind === 'refused') reportCommandFailure(outcome.error)
    setPhase(outcome.kind === 'refused' ? 'open' : 'sent')
  }

  const isAvailable =
    thread && !thread.archived && (thread.status !== 'inactive' || thread.canResumeWithConfig)
  return (
    <ThreadDock ariaLabel={t('Questions from the agent')}>
      <div data-message-reply-form className="p-3">
        <QuestionForm
          controller={controller}
          isDisabled={!isAvailable || phase === 'sending'}
          isPending={phase === 'sending'}
          onSubmit={(response) => void send(response)}
        />
      </div>
    </ThreadDock>
  )
}
