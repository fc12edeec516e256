import { useEffect, useRef } from 'react'
import { translateKnownMessage } from '../text/knownMessages.ts'
import { CircleAlert } from 'lucide-react'
import { bringIntoScrollArea, scrollAreaOf } from '../util/bringIntoScrollArea.ts'

/** A host's own sentence shows in the user's language. */
export function FormError({ text }: { text: string | null | undefined }) {
  const line = useRef<HTMLParagraphElement>(null)
  const former = useRef(text)
  useEffect(() => {
    const isNews = text && text !== former.current
    former.current = text
    // The answer to what was pressed just now must not stand below the edge. Who is at work elsewhere isn't moved.
    if (isNews && line.current && scrollAreaOf(line.current)?.contains(document.activeElement))
      bringIntoScrollArea(line.current)
  }, [text])
  if (!text) return null
  return (
    <p ref={line} role="alert" className="flex gap-1.5 text-xs text-danger">
      <CircleAlert aria-hidden className="mt-0.5 size-3.5 shrink-0" />
      <span className="min-w-0 wrap-anywhere whitespace-pre-line">{translateKnownMessage(text)}</span>
    </p>
  )
}
