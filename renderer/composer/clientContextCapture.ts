import { createContext, use } from 'react'
import type { ClientContext } from '../contracts/records/threads/threadInput.ts'

/** Asked at each send; a rejection refuses the send. */
export type ClientContextCapture = () => Promise<ClientContext | undefined>

/** Gives every composer inside it background that travels with its messages without being shown. */
export const ClientContextCaptureProvider = createContext<ClientContextCapture | undefined>(undefined)

export const useClientContextCapture = (): ClientContextCapture | undefined =>
  use(ClientContextCaptureProvider)

/** The browsers that agents may be given from the composers inside it. */
export const ComposerBrowserKindsProvider = createContext<readonly ('browser' | 'chrome')[]>([
  'browser',
  'chrome',
])

export const useComposerBrowserKinds = () => use(ComposerBrowserKindsProvider)
