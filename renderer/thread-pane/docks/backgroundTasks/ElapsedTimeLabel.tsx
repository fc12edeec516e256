import { useLayoutEffect, useRef } from 'react'
import { formatDurationSeconds } from '../../../frame/controls/formatDurationSeconds.ts'
import { t } from '../../../frame/text/t.ts'

type Props = {
  startedAt: number
  /** Shows how long ago the last update was, instead of the running time. */
  progress?: boolean
  className?: string
}

/** Updates its text every second without re-rendering. */
export function ElapsedTimeLabel({ startedAt, progress = false, className = 'text-muted' }: Props) {
  const label = useRef<HTMLSpanElement>(null)
  useLayoutEffect(() => {
    function write() {
      if (!label.current) return
      const duration = formatDurationSeconds((Date.now() - startedAt) / 1000)
      label.current.textContent = progress ? t('Updated {duration} ago', { duration }) : duration
      if (!progress) label.current.title = t('Running for {duration}', { duration })
    }
    write()
    const timer = setInterval(write, 1000)
    return () => clearInterval(timer)
  }, [startedAt, progress])
  return <span ref={label} className={`tabular-nums ${className}`} />
}
