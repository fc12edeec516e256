import { useState } from 'react'
import { create } from 'zustand'
import { dropKey, setKey } from '../../../state/app/recordKeys.ts'

type Drafts = { byThread: Record<string, { requestId: string; given: object }> }

const useDrafts = create<Drafts>()(() => ({ byThread: {} }))

/** What the user has put into a request's form so far. It outlives dialogs and panes, but not the request. */
export function useRequestDraft<Given extends object>(
  threadId: string,
  requestId: string,
  createEmpty: () => Given,
): [Given, (change: (given: Given) => Partial<Given>) => void] {
  const [empty] = useState(createEmpty)
  const select = ({ byThread: { [threadId]: held } }: Drafts) =>
    held?.requestId === requestId ? (held.given as Given) : empty
  const change = (patch: (given: Given) => Partial<Given>) =>
    useDrafts.setState((state) => {
      const given = select(state)
      return {
        byThread: setKey(state.byThread, threadId, { requestId, given: { ...given, ...patch(given) } }),
      }
    })
  return [useDrafts(select), change]
}

export function dropRequestDraft(threadId: string, requestId: string): void {
  const { byThread } = useDrafts.getState()
  if (byThread[threadId]?.requestId === requestId)
    useDrafts.setState({ byThread: dropKey(byThread, threadId) })
}
