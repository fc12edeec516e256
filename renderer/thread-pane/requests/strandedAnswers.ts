import { useEffect } from 'react'
import { useShallow } from 'zustand/react/shallow'
import type { QuestionAnswerRecord } from '../../contracts/records/threads/threadInput.ts'
import type { AppState } from '../../state/app/types.ts'
import { useAppStore } from '../../state/app/store.ts'
import { projectThreadReplyForms } from '../../state/conversation/projection/projectThreadReplyForms.ts'
import { isHistoryHydrated } from '../../threads/history/historyLoads.ts'
import { dropRequestDraft, useGivenAnswers } from './formKit/useRequestDraft.ts'
import { useAnswersOnTheirWay } from './requestOutcome.ts'

export type StrandedAnswer = { requestId: string; words: string }

/**
 * Typed answers to questions that no longer accept them, because they were answered elsewhere, or the agent
 * has continued or ended. Answers that the host did receive are omitted.
 */
export function useStrandedAnswers(threadId: string): readonly StrandedAnswer[] {
  const given = useGivenAnswers(threadId)
  const onTheirWay = useAnswersOnTheirWay(threadId)
  const closed = useAppStore(
    useShallow((state) =>
      Object.keys(given).filter((id) => !onTheirWay.includes(id) && isClosed(state, threadId, id)),
    ),
  )
  const isWorthSaying = (id: string) =>
    Boolean(given[id]) && !isSaid(useAppStore.getState(), threadId, id, given[id]!)
  const stranded = closed.filter(isWorthSaying)
  const done = closed.filter((id) => !stranded.includes(id)).join('\n')
  useEffect(() => {
    for (const id of done.split('\n')) dropRequestDraft(threadId, id)
  }, [threadId, done])
  return stranded.map((requestId) => ({ requestId, words: given[requestId]! }))
}

/**
 * Whether a question no longer accepts an answer. False until the history is up to date, because nothing else
 * says which questions are open.
 */
function isClosed(state: AppState, threadId: string, id: string): boolean {
  const requests = state.runtimeRequestsByThread[threadId] ?? []
  return (
    isHistoryHydrated(threadId) &&
    requests.every(({ requestId }) => requestId !== id) &&
    !projectThreadReplyForms(state, threadId).pendingIds.includes(id)
  )
}

/**
 * Whether the host already has the answer. The page may have been discarded after the answer was sent, but
 * before the host confirmed it.
 */
function isSaid(state: AppState, threadId: string, requestId: string, words: string): boolean {
  const answers = (readRecord(state, threadId, requestId) ?? []).flatMap(
    ({ question, selected, customAnswer }) =>
      customAnswer || selected.length > 0
        ? `${question}\n${customAnswer || selected.map(({ label }) => label).join(', ')}`
        : [],
  )
  // The host records secret answers as dots, and `words` doesn't contain them, so skip them in the
  // comparison.
  return answers.filter((answer) => words.includes(answer)).join('\n\n') === words
}

function readRecord(
  state: AppState,
  threadId: string,
  requestId: string,
): QuestionAnswerRecord['questions'] | undefined {
  const record = state.runtimeItemsByIdByThread[threadId]?.[`question-${requestId}`]
  if (record) return record.payload.questions as QuestionAnswerRecord['questions']
  // An agent can also ask in a normal message. The answers are then in the user's reply to that message.
  const answers = [...projectThreadReplyForms(state, threadId).answers.values()]
  return answers.find(({ sourceItemId }) => sourceItemId === requestId)?.questions
}
