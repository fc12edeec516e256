import { useEffect, useRef } from 'react'
import { translateKnownMessage } from '../text/knownMessages.ts'
import { CircleAlert } from 'lucide-react'
import { bringIntoScrollArea, scrollAreaOf } from '../util/bringIntoScrollArea.ts'
import { DIALOG } from './keepFocusInDialogs.ts'

/** The error message of a form. Known messages from the host are translated. */
export function FormError({ text }: { text: string | null | undefined }) {
  const line = useRef<HTMLParagraphElement>(null)
  const former = useRef(text)
  useEffect(() => {
    const isNews = text && text !== former.current
    former.current = text
    if (!isNews || !line.current) return
    // Scroll a new error into view, but only if the user is working in the same area. In a dialog, the focus
    // may be anywhere, because the dialog's buttons lie outside the scroll area.
    const surface = line.current.closest(DIALOG) ?? scrollAreaOf(line.current)
    if (surface?.contains(document.activeElement)) bringIntoScrollArea(line.current)
  }, [text])
  if (!text) return null
  return (
    <p ref={line} role="alert" className="flex gap-1.5 text-xs text-danger">
      <CircleAlert aria-hidden className="mt-0.5 size-3.5 shrink-0" />
      <span className="min-w-0 wrap-anywhere whitespace-pre-line">{translateKnownMessage(text)}</span>
    </p>
  )
}
