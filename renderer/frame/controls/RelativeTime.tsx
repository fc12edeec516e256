import { useLayoutEffect, useRef } from 'react'
import { formatFullTime } from './formatRelativeTime.ts'
import { registerRelativeTime } from './relativeTimeLabels.ts'

/** Shows how long ago something happened, and keeps it up to date. The title has the exact time. */
export function RelativeTime({ iso, className }: { iso: string; className?: string }) {
  const label = useRef<HTMLTimeElement>(null)
  useLayoutEffect(() => {
    // Writes to the DOM directly, because a list of a thousand labels must not render again every minute.
    if (label.current) return registerRelativeTime(label.current, iso)
  }, [iso])
  return <time ref={label} dateTime={iso} title={formatFullTime(iso)} className={className} />
}
