import { X } from 'lucide-react'
import { returnFocusToPrompt } from '../controls/focusPrompt.ts'

export function ChipRemoveButton({ label, onRemove }: { label: string; onRemove: () => void }) {
  return (
    <button
      type="button"
      aria-label={label}
      className="quorvane-attachment-chip__delete"
      // Keep the focus in the editor.
      onMouseDown={(event) => event.preventDefault()}
      onClick={(event) => {
        event.stopPropagation()
        // If the focus is inside the chip, move it to the prompt before the chip is unmounted.
        if (event.currentTarget.parentElement?.contains(document.activeElement))
          returnFocusToPrompt(event.currentTarget)
        onRemove()
      }}
    >
      <X aria-hidden className="size-3.5" />
    </button>
  )
}
