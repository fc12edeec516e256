import * as z from 'zod'
import { create } from 'zustand'
import { lazy, text } from '../../contracts/kit.ts'
import { createTypedForm } from '../../state/persistence/createTypedForm.ts'

export const typedTransfer = createTypedForm(
  'transfer',
  lazy(() => z.object({ threadId: text, prompt: text, destinationId: text.optional() })),
)

/** The dialog for moving a thread to another machine is open while `sourceThreadId` is set. */
export const useThreadTransferStore = create<{
  sourceThreadId: string | null
  request: (sourceThreadId: string) => void
  close: () => void
}>()((set) => ({
  sourceThreadId: typedTransfer.read()?.threadId ?? null,
  request: (sourceThreadId) => set({ sourceThreadId }),
  close() {
    typedTransfer.forget()
    set({ sourceThreadId: null })
  },
}))
