import { useLayoutEffect, useRef } from 'react'
import { formatFullTime } from './formatRelativeTime.ts'
import { registerRelativeTime } from './relativeTimeLabels.ts'

/** How long ago something was. The label keeps itself current; the exact time is its title. */
export function RelativeTime({ iso, className }: { iso: string; className?: string }) {
  const label = useRef<HTMLTimeElement>(null)
  useLayoutEffect(() => {
    // Texts are written past React: a list of a thousand labels must not render again every minute.
    if (label.current) return registerRelativeTime(label.current, iso)
  }, [iso])
  return <time ref={label} dateTime={iso} title={formatFullTime(iso)} className={className} />
}
