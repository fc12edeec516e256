import { useState } from 'react'
import * as z from 'zod'
import { create } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import { isRecord } from '../../../contracts/helpers/isRecord.ts'
import { dropKey, dropKeys } from '../../../state/app/recordKeys.ts'
import { keepTyped } from '../../../state/persistence/keepInSession.ts'

/** What a form hides while it is typed is not stored: in each member of its draft, what is under one of these ids. */
const DraftSchema = z.looseObject({ secretIds: z.array(z.string()).optional() }).transform((draft) => {
  const withoutSecrets = (member: unknown) =>
    isRecord(member) ? dropKeys(member, draft.secretIds ?? []) : member
  return Object.fromEntries(Object.entries(draft).map(([name, member]) => [name, withoutSecrets(member)]))
})

const useDrafts = create<Record<string, object>>()(() => ({}))
// Phones load a page anew that was out of sight for a while.
keepTyped(useDrafts, 'quorvane-request-drafts', z.record(z.string(), DraftSchema))

/** The member of a draft that says the same as a message would. */
const WORDS = 'asMessage'

const draftKey = (threadId: string, requestId: string) => `${threadId} ${requestId}`

/**
 * What the user has put into a request's form so far. It outlives dialogs and panes, but not the request. With `toWords`
 * what was typed is offered as a message once nobody takes the answer any more (`strandedAnswers.ts`).
 */
export function useRequestDraft<Given extends object>(
  threadId: string,
  requestId: string,
  createEmpty: () => Given,
  toWords?: (given: Given) => string,
): [Given, (change: (given: Given) => Partial<Given>) => void] {
  const [empty] = useState(createEmpty)
  const key = draftKey(threadId, requestId)
  const select = (drafts: Record<string, object>) => (drafts[key] ?? empty) as Given
  const change = (patch: (given: Given) => Partial<Given>) =>
    useDrafts.setState((drafts) => {
      const before = select(drafts)
      const given = { ...before, ...patch(before) }
      return { [key]: toWords ? { ...given, [WORDS]: toWords(given) } : given }
    })
  return [useDrafts(select), change]
}

/** Answers the way to put it back. */
export function dropRequestDraft(threadId: string, requestId: string): () => void {
  const key = draftKey(threadId, requestId)
  const draft = useDrafts.getState()[key]
  useDrafts.setState((drafts) => dropKey(drafts, key), true)
  return () => draft && useDrafts.setState({ [key]: draft })
}

/**
 * What was put in for a thread's requests and for the questions of its messages, by their ids, the oldest first: as a message
 * would say it, or empty where something was merely chosen, which is chosen again in a moment. What is written for the queue is
 * nobody's answer.
 */
export const givenAnswers = (threadId: string): GivenAnswers => selectAnswers(useDrafts.getState(), threadId)

export const useGivenAnswers = (threadId: string): GivenAnswers =>
  useDrafts(useShallow((drafts) => selectAnswers(drafts, threadId)))

export const useHasTypedAnswer = (threadId: string): boolean =>
  useDrafts((drafts) => Object.values(selectAnswers(drafts, threadId)).some(Boolean))

type GivenAnswers = Readonly<Record<string, string>>

function selectAnswers(drafts: Record<string, object>, threadId: string): GivenAnswers {
  const start = draftKey(threadId, '')
  const ofThread = Object.entries(drafts).filter(([key, draft]) => key.startsWith(start) && WORDS in draft)
  return Object.fromEntries(
    ofThread.map(([key, draft]) => {
      const { customAnswers, [WORDS]: words } = draft as Record<string, unknown>
      const isTyped = !isRecord(customAnswers) || Object.values(customAnswers).some(Boolean)
      return [key.slice(start.length), isTyped && typeof words === 'string' ? words : '']
    }),
  )
}
