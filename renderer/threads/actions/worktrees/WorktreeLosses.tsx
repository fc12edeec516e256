import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import { t } from '../../../frame/text/t.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { callHost } from '../../../runtime/bridge.ts'

/** What the user hears before worktrees go. */
export function WorktreeLosses({ worktrees }: { worktrees: readonly ProjectLocation[] }) {
  const { value: repositories = [] } = useLoaded(worktrees.length > 0 && worktrees, async (signal) => {
    const found: string[] = []
    for (const projectLocation of worktrees) {
      signal.throwIfAborted()
      found.push(...(await callHost('gitListOwnWorkInside', { projectLocation })).repositories)
    }
    return found
  })
  return (
    <>
      <span className="mt-1 block">
        {t(
          "Uncommitted changes there are lost, which can't be undone. A branch stays if its commits are nowhere else.",
        )}
      </span>
      {repositories.length > 0 && (
        <span role="alert" className="mt-1 block wrap-anywhere text-danger">
          {t('Repositories inside it hold work that is nowhere else, and are lost too: {names}', {
            names: repositories.join(', '),
          })}
        </span>
      )}
    </>
  )
}
