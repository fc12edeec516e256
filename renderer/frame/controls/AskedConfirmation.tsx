/*
 * Shows the pending question from the shared store and answers it with true on confirming or false
 * on closing.
 */
import { useAskedQuestion } from './askToConfirm.ts'
import { ConfirmDialog } from './ConfirmDialog.tsx'

export function AskedConfirmation() {
  const asked = useAskedQuestion((state) => state.asked)
  if (!asked) return null
  return (
    <ConfirmDialog
      isOpen
      {...asked.question}
      onConfirm={() => asked.answer(true)}
      onClose={() => asked.answer(false)}
    />
  )
}
