import {
  applyGitStateDelta,
  EMPTY_GIT_STATE_SNAPSHOT,
  GitStateDeltaSchema,
  GitStateSnapshotSchema,
  type GitStateSnapshot,
} from '../../contracts/wire/gitStateDelta.ts'
import { PerHost } from '../../runtime/connections/connectedHost.ts'
import { remoteProjectId } from '../../runtime/values/remoteIds.ts'
import { applyGitStateSnapshot } from '../../state/git/applyGitStateSnapshot.ts'

/** The last known state of each host's folders and pull requests, with the host's own ids. */
const stateByHost = new PerHost<GitStateSnapshot>()

/** Applies the git state of a host's repositories. Ignores it if it is malformed. */
export function applyHostGitState(connectionKey: string, state: unknown): void {
  const read = GitStateSnapshotSchema.safeParse(state)
  // Accept the state even if its revision is lower, since a restarted host starts counting again.
  if (read.success) replace(connectionKey, read.data)
}

export function applyHostGitPatch(connectionKey: string, patch: unknown): void {
  const read = GitStateDeltaSchema.safeParse(patch)
  const held = stateByHost.get(connectionKey) ?? EMPTY_GIT_STATE_SNAPSHOT
  if (read.success) replace(connectionKey, applyGitStateDelta(held, read.data))
}

function replace(connectionKey: string, next: GitStateSnapshot): void {
  const held = stateByHost.get(connectionKey)
  if (held === next) return
  stateByHost.set(connectionKey, next)
  applyGitStateSnapshot(withLocalIds(connectionKey, next), held && withLocalIds(connectionKey, held))
}

function withLocalIds(connectionKey: string, state: GitStateSnapshot): GitStateSnapshot {
  const localize = <Entry extends { ref: { projectId: string } }>(entries: Record<string, Entry>) =>
    Object.fromEntries(
      Object.entries(entries).map(([key, entry]) => [
        key,
        { ...entry, ref: { ...entry.ref, projectId: remoteProjectId(connectionKey, entry.ref.projectId) } },
      ]),
    )
  return { ...state, projects: localize(state.projects), targets: localize(state.targets) }
}
