import { createContext, use } from 'react'

/** A conversation with an agent about the pull request that is shown. */
export type PrAskSession = {
  /** An agent and the project's machine are there. */
  available: boolean
  open: boolean
  setOpen: (isOpen: boolean) => void
  /** Stays the same. True when the question reached an agent; the material is what it is about, such as a diff. */
  send: (question: string, material?: string) => Promise<boolean>
  threadId: string | undefined
  starting: boolean
  busy: boolean
  draft: string
  setDraft: (text: string) => void
  /** Uncertain: the agent may have started all the same. */
  error: { message: string; uncertain: boolean } | undefined
  retry: () => void
  /** Absent while there is no thread yet. */
  openAsThread: (() => void) | undefined
}

const AskSessionContext = createContext<PrAskSession | null>(null)

export const PrAskSessionProvider = AskSessionContext

export const useAskSession = (): PrAskSession | null => use(AskSessionContext)
