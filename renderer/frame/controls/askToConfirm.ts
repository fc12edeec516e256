import { create } from 'zustand'
import type { ConfirmDialogProps } from './ConfirmDialog.tsx'

export type Question = Pick<
  ConfirmDialogProps,
  'title' | 'body' | 'isWide' | 'confirmLabel' | 'confirmVariant' | 'status'
>

/** Shown by `AskedConfirmation`, which every window has. */
export const useAskedQuestion = create<{
  asked: { question: Question; answer: (isConfirmed: boolean) => void } | null
}>(() => ({ asked: null }))

/** For work that has to ask on its way before something is lost. A newer question refuses the one before. */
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
