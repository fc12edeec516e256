import { useState } from 'react'
import * as z from 'zod'
import { create } from 'zustand'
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
 * it comes back as a message if the agent is gone before it is sent.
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

export function dropRequestDraft(threadId: string, requestId: string): void {
  useDrafts.setState((drafts) => dropKey(drafts, draftKey(threadId, requestId)), true)
}

/**
 * The ids of a thread's requests for which something was put in, and of the messages whose questions were, the oldest first. What
 * is written for the queue is nobody's answer.
 */
export function listRequestDrafts(threadId: string): string[] {
  const start = draftKey(threadId, '')
  return Object.entries(useDrafts.getState()).flatMap(([key, draft]) =>
    key.startsWith(start) && WORDS in draft ? key.slice(start.length) : [],
  )
}

/** As a message, and only if something was typed: what was merely chosen is chosen again in a moment. */
export function readTypedAnswer(threadId: string, requestId: string): string {
  const draft = useDrafts.getState()[draftKey(threadId, requestId)] as Record<string, unknown> | undefined
  const { customAnswers, [WORDS]: words } = draft ?? {}
  const isTyped = !isRecord(customAnswers) || Object.values(customAnswers).some(Boolean)
  return isTyped && typeof words === 'string' ? words : ''
}

/**
 * Takes out what was written for these requests of a thread whose agent is gone. Answers what nobody answered elsewhere: each
 * as a message.
 */
export function takeUnsentAnswers(
  threadId: string,
  requestIds: readonly string[],
  wasAnswered: (requestId: string) => boolean,
): string[] {
  return requestIds.flatMap((requestId) => {
    const draft = useDrafts.getState()[draftKey(threadId, requestId)] as Record<string, unknown>
    dropRequestDraft(threadId, requestId)
    return wasAnswered(requestId) ? [] : String(draft[WORDS]) || []
  })
}
