import { useState } from 'react'
import * as z from 'zod'
import { create } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import { isRecord } from '../../../contracts/helpers/isRecord.ts'
import { parseJson } from '../../../contracts/helpers/parseJson.ts'
import { dropKey, dropKeys } from '../../../state/app/recordKeys.ts'
import { keepShared } from '../../../state/persistence/keepShared.ts'
import { typedStorage } from '../../../state/persistence/typedStorage.ts'

/** Removes secrets before a draft is stored: all values whose key is one of the `secretIds`. */
const DraftSchema = z.looseObject({ secretIds: z.array(z.string()).optional() }).transform((draft) => {
  const withoutSecrets = (member: unknown) =>
    isRecord(member) ? dropKeys(member, draft.secretIds ?? []) : member
  return Object.fromEntries(Object.entries(draft).map(([name, member]) => [name, withoutSecrets(member)]))
})

const useDrafts = create<Record<string, object>>()(() => ({}))
keepShared<object>(useDrafts, 'quorvane-request-draft:', DraftSchema)
adoptEarlierDrafts()

/** Earlier versions stored all drafts in one entry, which a browser's tab didn't share with others. */
function adoptEarlierDrafts(): void {
  const EARLIER = 'quorvane-request-drafts'
  try {
    const earlier = parseJson(typedStorage().getItem(EARLIER) ?? 'null')
    if (isRecord(earlier)) useDrafts.setState(z.record(z.string(), DraftSchema).parse(earlier))
    typedStorage().removeItem(EARLIER)
  } catch {
    // Storage is blocked, or its content is invalid.
  }
}

/** The property of a draft that contains the entered answers as the text of a message. */
const WORDS = 'asMessage'

const draftKey = (threadId: string, requestId: string) => `${threadId} ${requestId}`

/**
 * What the user has entered into a request's form so far. It survives closing the pane or the tab, but not the
 * end of the request. With `toWords`, typed text is offered as a message once the answer is no longer
 * accepted (`strandedAnswers.ts`).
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

/** Returns what the user has entered into a request's form so far, in any window. */
export const readRequestDraft = (threadId: string, requestId: string): object | undefined =>
  useDrafts.getState()[draftKey(threadId, requestId)]

/** Deletes the draft of an answer, and returns a function that restores it. */
export function dropRequestDraft(threadId: string, requestId: string): () => void {
  const key = draftKey(threadId, requestId)
  const draft = useDrafts.getState()[key]
  useDrafts.setState((drafts) => dropKey(drafts, key), true)
  return () => draft && useDrafts.setState({ [key]: draft })
}

/**
 * Returns the unsent answers to a thread's requests and to the questions in its messages, by id, oldest
 * first. Each is formatted as a message. Answers to questions are empty if the user only chose options,
 * because it is easy to choose them again.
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
