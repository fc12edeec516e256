import { create } from 'zustand'
import {
  applyGitStateDelta,
  EMPTY_GIT_STATE_SNAPSHOT,
  type GitStateDelta,
  type GitStateSnapshot,
} from '../../contracts/wire/gitStateDelta.ts'
import { quiet } from '../app/quiet.ts'

type GitStateSnapshotState = GitStateSnapshot & {
  /** Whether the host has sent its git state, and will report every change of it. */
  hostAvailable: boolean
  replaceSnapshot: (snapshot: GitStateSnapshot) => void
  applyPatch: (delta: GitStateDelta) => void
  reset: () => void
}

/**
 * The git state of a host that also handles merged pull requests by itself. Nothing fills this store yet. The
 * git state that hosts report is in the git status store.
 */
export const useGitStateSnapshotStore = create<GitStateSnapshotState>()(
  quiet((set) => ({
    ...EMPTY_GIT_STATE_SNAPSHOT,
    hostAvailable: false,
    replaceSnapshot: (snapshot) =>
      set((held) => (snapshot.revision < held.revision ? {} : { ...snapshot, hostAvailable: true })),
    applyPatch: (delta) => set((held) => ({ ...applyGitStateDelta(held, delta), hostAvailable: true })),
    reset: () => set({ ...EMPTY_GIT_STATE_SNAPSHOT, hostAvailable: false }),
  })),
)
