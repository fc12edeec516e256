import { translateKnownMessage } from '../text/knownMessages.ts'
import { CircleAlert } from 'lucide-react'

/** A host's own sentence shows in the user's language. */
export function FormError({ text }: { text: string | null | undefined }) {
  if (!text) return null
  return (
    <p role="alert" className="flex gap-1.5 text-xs text-danger">
      <CircleAlert aria-hidden className="mt-0.5 size-3.5 shrink-0" />
      <span className="min-w-0 wrap-anywhere whitespace-pre-line">{translateKnownMessage(text)}</span>
    </p>
  )
}
