/*
 * Draws placeholder paragraphs that screen readers get as a single loading status. It is
 * positioned absolutely and ignores the pointer, so it needs a positioned ancestor to fill.
 */
import { t } from '../../frame/text/t.ts'

const BAR = 'h-3 rounded-sm bg-default-soft'

/** Covers a sub-agent's conversation until that has scrolled to its position. */
export function SubAgentSkeleton() {
  // Each width is also a key, so they must differ.
  return (
    <div
      role="status"
      aria-label={t('Loading…')}
      className="quorvane-subagent-skeleton appears-late pointer-events-none absolute inset-0 mx-auto flex max-w-conversation flex-col gap-6 overflow-hidden p-4"
    >
      {['w-4/5', 'w-3/5', 'w-2/3'].map((lastLine) => (
        <div key={lastLine} className="flex flex-col gap-2">
          <div className={`${BAR} w-2/5`} />
          <div className={BAR} />
          <div className={BAR} />
          <div className={`${BAR} ${lastLine}`} />
        </div>
      ))}
    </div>
  )
}
