import type { ReactNode } from 'react'
import { splitDirAndBasename } from '../util/paths.ts'

type Props = {
  path: string
  className?: string
  basenameClassName?: string
  dirClassName?: string
  /** Shown right after the file's name. */
  trailing?: ReactNode
  title?: string
}

/**
 * Shows the file's name, then its folder. If space is short, the folder is cut first, at its start, because
 * its end says more.
 */
export function PathLabel({
  path,
  className = '',
  basenameClassName = 'text-foreground',
  dirClassName = 'text-muted',
  trailing,
  title = path,
}: Props) {
  const { dirWithSlash, basename } = splitDirAndBasename(path)
  const directory = dirWithSlash.slice(0, -1)
  return (
    <span
      title={title}
      className={`flex min-w-0 items-baseline gap-1 overflow-hidden whitespace-nowrap ${className}`}
    >
      <span className="flex max-w-full shrink-0 items-baseline gap-1">
        <span className={`truncate ${basenameClassName}`}>{basename}</span>
        {trailing}
      </span>
      {directory && (
        <span dir="rtl" className={`truncate ${dirClassName}`}>
          <bdi dir="ltr">{directory}</bdi>
        </span>
      )}
    </span>
  )
}
