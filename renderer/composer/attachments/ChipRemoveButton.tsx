import { X } from 'lucide-react'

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
        onRemove()
      }}
    >
      <X aria-hidden className="size-3.5" />
    </button>
  )
}
