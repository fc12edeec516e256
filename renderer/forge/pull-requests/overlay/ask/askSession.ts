import { createContext, use } from 'react'

/** A conversation with an agent about the pull request that is shown. */
export type PrAskSession = {
  /** Whether there is an agent, and the project's machine is reachable. */
  available: boolean
  open: boolean
  setOpen: (isOpen: boolean) => void
  /**
   * Sends a question. Returns whether it reached an agent. `material` is what the question is about, such as
   * a diff. This is the same function on every render.
   */
  send: (question: string, material?: string) => Promise<boolean>
  threadId: string | undefined
  starting: boolean
  busy: boolean
  draft: string
  setDraft: (text: string) => void
  /** `uncertain` if the agent may have started despite the error. */
  error: { message: string; uncertain: boolean } | undefined
  retry: () => void
  /** Undefined while there is no thread yet. */
  openAsThread: (() => void) | undefined
}

const AskSessionContext = createContext<PrAskSession | null>(null)

export const PrAskSessionProvider = AskSessionContext

export const useAskSession = (): PrAskSession | null => use(AskSessionContext)
