import { useState } from 'react'
import { create } from 'zustand'
import { dropKey } from '../../../state/app/recordKeys.ts'

const useDrafts = create<Record<string, object>>()(() => ({}))
const draftKey = (threadId: string, requestId: string) => `${threadId} ${requestId}`

/** What the user has put into a request's form so far. It outlives dialogs and panes, but not the request. */
export function useRequestDraft<Given extends object>(
  threadId: string,
  requestId: string,
  createEmpty: () => Given,
): [Given, (change: (given: Given) => Partial<Given>) => void] {
  const [empty] = useState(createEmpty)
  const key = draftKey(threadId, requestId)
  const select = (drafts: Record<string, object>) => (drafts[key] ?? empty) as Given
  const change = (patch: (given: Given) => Partial<Given>) =>
    useDrafts.setState((drafts) => {
      const given = select(drafts)
      return { [key]: { ...given, ...patch(given) } }
    })
  return [useDrafts(select), change]
}

export function dropRequestDraft(threadId: string, requestId: string): void {
  useDrafts.setState((drafts) => dropKey(drafts, draftKey(threadId, requestId)), true)
}
