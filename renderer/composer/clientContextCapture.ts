import { createContext, use } from 'react'
import type { ClientContext } from '../contracts/records/threads/threadInput.ts'

/**
 * Returns context that the agent gets with a message, but that the user doesn't see in it. If it rejects, the
 * message isn't sent.
 */
export type ClientContextCapture = () => Promise<ClientContext | undefined>

/** Adds context that only the agent sees to the messages of all composers inside this provider. */
export const ClientContextCaptureProvider = createContext<ClientContextCapture | undefined>(undefined)

export const useClientContextCapture = (): ClientContextCapture | undefined =>
  use(ClientContextCaptureProvider)

/** The browsers that agents can use when they are started from a composer inside this provider. */
export const ComposerBrowserKindsProvider = createContext<readonly ('browser' | 'chrome')[]>([
  'browser',
  'chrome',
])

export const useComposerBrowserKinds = () => use(ComposerBrowserKindsProvider)
