import { create } from 'zustand'
import type { ConfirmDialogProps } from './ConfirmDialog.tsx'

export type Question = Pick<
  ConfirmDialogProps,
  'title' | 'body' | 'isWide' | 'confirmLabel' | 'confirmVariant' | 'status'
>

/** The open question. Every window has an `AskedConfirmation` that shows it. */
export const useAskedQuestion = create<{
  asked: { question: Question; answer: (isConfirmed: boolean) => void } | null
}>(() => ({ asked: null }))

/**
 * Asks the user to confirm an action. Meant for actions that only notice while they run that something would
 * be lost. If another question is still open, that one is answered with no.
 */
export function askToConfirm(question: Question): Promise<boolean> {
  useAskedQuestion.getState().asked?.answer(false)
  return new Promise((resolve) => {
    const answer = (isConfirmed: boolean) => {
      useAskedQuestion.setState({ asked: null })
      resolve(isConfirmed)
    }
    useAskedQuestion.setState({ asked: { question, answer } })
  })
}
