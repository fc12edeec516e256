import { X } from 'lucide-react'
import { returnToPrompt } from '../controls/focusPrompt.ts'

export function ChipRemoveButton({ label, onRemove }: { label: string; onRemove: () => void }) {
  return (
    <button
      type="button"
      aria-label={label}
      className="quorvane-attachment-chip__delete"
      // The editor keeps the focus.
      onMouseDown={(event) => event.preventDefault()}
      onClick={(event) => {
        event.stopPropagation()
        // It would be lost with the chip.
        if (event.currentTarget.parentElement?.contains(document.activeElement))
          returnToPrompt(event.currentTarget)
        onRemove()
      }}
    >
      <X aria-hidden className="size-3.5" />
    </button>
  )
}
