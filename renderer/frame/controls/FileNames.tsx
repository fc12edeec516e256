/*
 * Renders file names in a height-limited list and sums up those beyond the limit in a last row.
 */
import { t } from '../text/t.ts'

/**
 * With 203 names, 200 rows and "3 more" appear.
 */
const MAX_SHOWN = 200

/** A scrollable list of the files that a question is about. */
export function FileNames({ names, className = '' }: { names: readonly string[]; className?: string }) {
  // Each name is its row's key, so names must be unique.
  return (
    <ul
      tabIndex={0}
      className={`max-h-40 overflow-auto rounded-md bg-default px-3 py-2 font-mono text-xs text-foreground wrap-anywhere ${className}`}
    >
      {names.slice(0, MAX_SHOWN).map((name) => (
        <li key={name}>{name}</li>
      ))}
      {names.length > MAX_SHOWN && (
        <li className="font-sans">{t('{count} more', { count: names.length - MAX_SHOWN })}</li>
      )}
    </ul>
  )
}
