/*
 * Shows a pace text beside a dot in its tone color; the dot is hidden from screen readers, the
 * text is not.
 */
import type { UsagePaceText } from '../usagePace.ts'

export function UsagePaceLine({ pace, className = '' }: { pace: UsagePaceText; className?: string }) {
  return (
    <p className={`flex min-w-0 items-center gap-1.5 text-muted ${className}`}>
      <span aria-hidden className="size-1.5 shrink-0 rounded-full" style={{ background: pace.toneColor }} />
      <span className="truncate">{pace.text}</span>
    </p>
  )
}
