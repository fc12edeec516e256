import type { ExperimentCandidate } from '../../../contracts/records/automation/experiment.ts'
import { NamedList } from '../../../frame/controls/NamedList.tsx'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { namePrograms, stoppedPrograms } from '../../../terminal/shell/folderPrograms.ts'

/** Names the programs, such as servers, that end when the worktrees of these candidates are removed. */
export function EndingPrograms({ candidates }: { candidates: readonly ExperimentCandidate[] }) {
  const places = candidates.flatMap(({ worktreePath }) => worktreePath ?? [])
  const { value: names = [] } = useLoaded(places, () =>
    namePrograms(({ worktreePath = '' }) => places.includes(worktreePath)),
  )
  return <NamedList heading={stoppedPrograms()} names={names} />
}
