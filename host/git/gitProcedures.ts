import { randomUUID } from 'node:crypto'
import type { ProcedurePayload, ProcedureResult } from '../../renderer/contracts/procedures/catalogue.ts'
import { locationHostPath, type ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import { isSamePath } from '../files/hostPath.ts'
import { hasForge } from '../forge/reachForge.ts'
import type { HostContext } from '../hostContext.ts'
import { procedure, type Procedure } from '../http/procedure.ts'
import { isNotTrusted } from '../trust/trustedFolders.ts'
import { deleteBranch, listBranches, switchBranch } from './branches.ts'
import { revertAll, revertFile, stageAll, stageFile, unstageAll, unstageFile } from './changes.ts'
import { checkRef } from './checkNames.ts'
import { inCheckoutQueue } from './checkoutQueue.ts'
import type { CheckoutReads } from './checkoutReads.ts'
import { cloneRepository } from './cloneRepository.ts'
import { commit, findCommitOf } from './commit.ts'
import { parseContents } from './contents.ts'
import type { FileCheckpoints } from './fileCheckpoints.ts'
import { git } from './git.ts'
import { listIgnored } from './ignoredFolders.ts'
import { withPullNoted } from './interruptedPulls.ts'
import { isFolderKept } from './keptFolders.ts'
import { listOnlyHere } from './listOnlyHere.ts'
import { abortMerge, finishMerge, mergeToSource, pullFromSource } from './merges.ts'
import {
  addRemote,
  fetchForPull,
  fetchForSync,
  fetchRemote,
  pull,
  push,
  requireAnswer,
  sync,
} from './network.ts'
import { readContents, readDiff, readDiffs } from './readDiffs.ts'
import { readProjectSnapshot, readSourceBranches, readStatuses } from './readMany.ts'
import { readSourceBranch } from './sourceBranches.ts'
import { refuseToMoveChangesUnderAgents, refuseToSwitchUnderAgents } from './refuseUnderAgents.ts'
import { requireRepository } from './repository.ts'
import { requireBranchOfSync, requireUnchanged } from './requireAsSeen.ts'
import { requireUnshared } from './requireUnshared.ts'
import { allowPrograms } from './repositoryPrograms.ts'
import { listUncopied, withCopyKept } from './safetyCopies.ts'
import { findWaitingStash, isStashed } from './stashList.ts'
import { findMissing, linksToPush } from './submodulesOfPush.ts'
import { ownWorktreeRoot } from './ownWorktreeRoot.ts'
import { unfinishedCommand } from './unfinished.ts'
import { unstashChanges } from './unstash.ts'
import { readBranchNote } from './worktreeOwner.ts'
import type { WaitingStashes } from './waitingStashes.ts'
import { addWorktree, forgetDeletedWorktrees, removeWorktree } from './worktrees.ts'

const MAX_KEPT_COMMITS = 100
/**
 * Every pull is recorded as one that may stash the user's changes: Git's settings may ask for that, and a
 * rebase requires it.
 */
const MAY_SET_ASIDE = { preserveLocalChanges: true }

/** The Git procedures for clients: reading, changes, remotes, worktrees and checkpoints. */
export function createGitProcedures(
  host: HostContext,
  checkpoints: FileCheckpoints,
  reads: CheckoutReads,
  waitingStashes: WaitingStashes,
): Procedure[] {
  const { signals, store } = host
  /**
   * The results of recent requests to commit, keyed by request id. A page that is reloaded during a slow hook
   * can then still ask for the result.
   */
  const commits = new Map<string, Promise<ProcedureResult<'gitCommit'>>>()

  /** Runs changes to a checkout one after another, and notifies everything that watches the folder. */
  async function change<T>(location: ProjectLocation, work: (folder: string) => Promise<T>): Promise<T> {
    const folder = locationHostPath(location)
    try {
      return await inCheckoutQueue(folder, () => work(folder))
    } finally {
      signals.filesChanged(location)
    }
  }

  const pullFetched = (rebase: boolean) => async (payload: ProcedurePayload<'gitPull'>) => {
    const { projectLocation, asSeen, ...options } = payload
    const fetchedFor = await fetchForPull(locationHostPath(projectLocation), options.remote)
    await change(projectLocation, async (folder) => {
      await requireBranchOfSync(folder, asSeen)
      await withPullNoted(store, folder, MAY_SET_ASIDE, () =>
        pull(folder, { ...options, rebase, fetchedFor }),
      )
    })
  }
  async function withSubmodulesTold(folder: string, branch: string | undefined, push: () => Promise<void>) {
    const links = await linksToPush(folder, branch).catch(() => new Map<string, string>())
    await push()
    // Find submodules whose commits are missing on their remotes. The remotes may be slow, so don't wait for
    // the result.
    const missing = findMissing(folder, links).catch(() => [])
    void missing.then((submodules) => {
      if (submodules.length > 0) host.events.publish({ type: 'submodules-unpushed', folder, submodules })
    })
  }
  const syncFetched = (rebase: boolean) => async (payload: ProcedurePayload<'gitSync'>) => {
    const { projectLocation, remote, asSeen } = payload
    const place = locationHostPath(projectLocation)
    const fetchedFor = await fetchForSync(place, remote)
    await withSubmodulesTold(place, undefined, async () => {
      const { pushed } = await change(projectLocation, async (folder) => {
        await requireBranchOfSync(folder, asSeen)
        return withPullNoted(store, folder, MAY_SET_ASIDE, () => sync(folder, { remote, rebase, fetchedFor }))
      })
      await pushed
    })
    return {}
  }

  return [
    procedure('getGitStatus', ({ projectLocation, detail }, { signal }) =>
      reads.status(locationHostPath(projectLocation), { detail, signal }),
    ),
    procedure('gitWorktreeStatusBatch', async ({ worktreePaths, detail }, { signal }) => ({
      statuses: await readStatuses(reads, worktreePaths, { detail, signal }),
    })),
    procedure('gitProjectSnapshot', async ({ projectLocation, includeGhCheck }, { signal }) => {
      const folder = locationHostPath(projectLocation)
      const [snapshot, ghAvailable] = await Promise.all([
        readProjectSnapshot(reads, folder, signal),
        includeGhCheck && hasForge(host, folder),
      ])
      return { ...snapshot, ...(includeGhCheck && { ghAvailable }) }
    }),
    procedure('getGitDiff', async ({ projectLocation, filePath, staged }, { signal }) => ({
      diff: await readDiff(at(projectLocation, signal), { filePath, staged }),
    })),
    procedure('getGitDiffBatch', ({ projectLocation, untrackedPaths }, { signal }) =>
      readDiffs(at(projectLocation, signal), untrackedPaths),
    ),
    procedure('getGitFileContent', ({ projectLocation, filePath, staged }, { signal }) =>
      readContents(at(projectLocation, signal), { filePath, staged }),
    ),
    procedure('gitListBranches', ({ projectLocation, includeRemote }) => {
      const folder = locationHostPath(projectLocation)
      return includeRemote
        ? reads.branches(folder, { mayBeStale: true })
        : listBranches(folder, { includeRemote })
    }),
    procedure('gitListWorktrees', async ({ projectLocation }) => ({
      worktrees: await reads.worktrees(locationHostPath(projectLocation)),
    })),
    procedure('gitGetWorktreeSourceBranch', ({ projectLocation, branch, sourceBranchOverride }) => {
      const folder = locationHostPath(projectLocation)
      return sourceBranchOverride === undefined
        ? reads.sourceBranch(folder, branch)
        : readSourceBranch(folder, branch, { preferred: sourceBranchOverride })
    }),
    procedure('gitWorktreeSourceBranchBatch', async ({ projectLocation, branches }) => ({
      results: await readSourceBranches(reads, locationHostPath(projectLocation), branches),
    })),
    procedure('gitGetWorktreeOwner', async ({ projectLocation, branch }) => ({
      ownerToken: (await readBranchNote(locationHostPath(projectLocation), branch, 'owner')) ?? null,
    })),

    procedure('gitListOwnWorkInside', async ({ projectLocation }) => {
      const folder = locationHostPath(projectLocation)
      const onlyHere = await listOnlyHere(folder)
      const { prefix, root } = await requireRepository(folder)
      const pathsOf = (isMeant: (kind: string) => boolean) =>
        onlyHere.flatMap(({ kind, paths }) => (isMeant(kind) ? paths : []))
      const changesOutside = pathsOf((kind) => kind === 'changes').filter((path) => !path.startsWith(prefix))
      const repositories = pathsOf((kind) => kind !== 'changes')
      return {
        repositories,
        ...(changesOutside.length > 0 && { changesOutside }),
        onlyHere,
        ignored: await listIgnored(root),
        ...(!(await isFolderKept(root)) && {
          lost: [...new Set([...(await listUncopied(root)), ...repositories])],
        }),
      }
    }),

    procedure('gitStage', ({ projectLocation, filePath }) =>
      change(projectLocation, (folder) => stageFile(folder, filePath)),
    ),
    procedure('gitUnstage', ({ projectLocation, filePath }) =>
      change(projectLocation, (folder) => unstageFile(folder, filePath)),
    ),
    procedure('gitRevert', ({ projectLocation, filePath, mayLose = [], revisions }) =>
      change(projectLocation, async (folder) => {
        await requireUnchanged(folder, revisions)
        await withCopyKept(folder, [filePath], () => revertFile(folder, filePath), { mayLose })
      }),
    ),
    procedure('gitStageAll', ({ projectLocation, shown }) =>
      change(projectLocation, (folder) => stageAll(folder, shown)),
    ),
    procedure('gitUnstageAll', ({ projectLocation }) =>
      change(projectLocation, (folder) => unstageAll(folder)),
    ),
    procedure('gitRevertAll', ({ projectLocation, shown, mayLose = [], revisions }) =>
      change(projectLocation, async (folder) => {
        await requireUnchanged(folder, revisions)
        // Older clients don't say which files the user saw, and can't ask about any.
        await withCopyKept(folder, shown, () => revertAll(folder, shown), {
          mayLose: shown ? mayLose : 'everything',
        })
      }),
    ),
    procedure('gitAllowPrograms', ({ projectLocation, programs }) =>
      change(projectLocation, (folder) => allowPrograms(store, folder, programs)),
    ),
    procedure('gitCommit', ({ projectLocation, reapplyStashCommit, contents, ...asked }) => {
      const { requestId = randomUUID() } = asked
      const options = {
        ...asked,
        requestId,
        contents: contents === undefined ? undefined : parseContents(contents),
      }
      const made = change(projectLocation, async (folder) => {
        const stash = (await heldStash(folder, reapplyStashCommit)) ?? (await findWaitingStash(folder))
        const made = await commit(folder, options)
        const answer = made && { commit: { sha: made.sha, subject: made.subject } }
        if (stash === undefined) return { ...answer }
        waitingStashes.forget(folder)
        return { ...answer, ...(await unstashChanges(folder, stash)) }
      })
      commits.set(requestId, made)
      if (commits.size > MAX_KEPT_COMMITS) commits.delete([...commits.keys()][0]!)
      return made
    }),
    procedure('gitCommitOutcome', async ({ projectLocation, requestId, sent }) => {
      const made = await commits.get(requestId)
      if (made || !sent) return made ? { made } : {}
      const found = await findCommitOf(locationHostPath(projectLocation), requestId, sent.after)
      return found ? { made: { commit: { sha: found.sha, subject: found.subject } } } : { isMissing: true }
    }),
    procedure('gitInit', ({ projectLocation }) =>
      change(projectLocation, async (folder) => {
        await git(folder, ['init', '--quiet'])
      }),
    ),
    procedure('gitSwitchBranch', ({ projectLocation, ...options }) =>
      change(projectLocation, async (folder) => {
        // Agents may continue while a new branch is created. It starts with the current files, and is often
        // meant for an agent's ongoing work.
        if (!options.createNew) await refuseToSwitchUnderAgents(host, folder)
        return switchBranch(folder, options)
      }),
    ),
    procedure('gitDeleteBranch', ({ projectLocation, ...options }) =>
      change(projectLocation, (folder) => deleteBranch(folder, options)),
    ),

    procedure('gitAddRemote', async ({ projectLocation, remote, url, isUnchecked }) => {
      await change(projectLocation, (folder) => addRemote(folder, remote, url))
      if (isUnchecked) return
      await requireAnswer(locationHostPath(projectLocation), remote).finally(() =>
        signals.filesChanged(projectLocation),
      )
    }),
    // Fetches and pushes run outside the checkout's queue: they change neither files nor the index, and may
    // take minutes.
    // Older clients don't send `isRefresh`, and only prune when they refresh.
    procedure('gitFetch', ({ projectLocation, remote, prune, isRefresh = prune }) =>
      fetchRemote(locationHostPath(projectLocation), remote, { prune }).catch((error: unknown) => {
        if (!isRefresh || !isNotTrusted(error)) throw error
      }),
    ),
    procedure('gitPush', async ({ projectLocation, asSeen, ...options }) => {
      const folder = locationHostPath(projectLocation)
      await requireBranchOfSync(folder, asSeen)
      return withSubmodulesTold(folder, options.branch, () => push(folder, options))
    }),
    procedure('gitPull', pullFetched(false)),
    procedure('gitPullRebase', pullFetched(true)),
    procedure('gitSync', syncFetched(false)),
    procedure('gitSyncRebase', syncFetched(true)),

    procedure('gitAddWorktree', ({ projectLocation, ...options }) =>
      change(projectLocation, async (folder) => {
        const preserveLocalChanges = options.transferUncommitted && !options.keepChangesInSource
        if (preserveLocalChanges) await refuseToMoveChangesUnderAgents(host, folder)
        const worktree = await withPullNoted(store, folder, { preserveLocalChanges }, () =>
          addWorktree(folder, {
            ...options,
            // Windows on this machine choose where the worktree is created. For all other clients, the
            // settings of this host apply.
            ...(!options.worktreeRoot && ownWorktreeRoot(host, projectLocation)),
          }),
        )
        bindWaitingThread(host, folder, worktree)
        return worktree
      }),
    ),
    procedure('gitRemoveWorktree', ({ projectLocation, ...options }) =>
      change(projectLocation, async (folder) => {
        const isOwn = ({ projectId }: Thread) => {
          const project = host.catalog.project(projectId)
          return project !== undefined && isSamePath(locationHostPath(project.location), folder)
        }
        // The worktree's own threads don't prevent its removal, because clients ask the user about these.
        await requireUnshared(host, { folder, path: options.path, goesAlong: isOwn })
        const left = await removeWorktree(folder, {
          ...options,
          onBranchKept: (branch, submodule) =>
            host.events.notify({ type: 'worktree-branch-kept', branch, submodule }),
        })
        if (left) host.events.notify({ type: 'worktree-files-left', folder: left })
      }),
    ),
    procedure('gitPruneWorktrees', ({ projectLocation }) => change(projectLocation, forgetDeletedWorktrees)),
    procedure('gitMergeToSource', ({ projectLocation, worktreeLocation, ...options }) =>
      change(projectLocation, (folder) =>
        mergeToSource(folder, { ...options, worktreeFolder: locationHostPath(worktreeLocation) }),
      ),
    ),
    procedure('gitPullFromSource', ({ worktreeLocation, ...options }) =>
      change(worktreeLocation, async (folder) => {
        const result = await withPullNoted(store, folder, options, () => pullFromSource(folder, options))
        if (result.stashCommit) waitingStashes.add(worktreeLocation, result.stashCommit)
        return result
      }),
    ),
    procedure('gitAbortMerge', ({ worktreeLocation, reapplyStashCommit, asSeen }) =>
      change(worktreeLocation, async (folder) => {
        const stash = (await heldStash(folder, reapplyStashCommit)) ?? (await findWaitingStash(folder))
        const outcome = await abortMerge(folder, stash, asSeen)
        if (stash !== undefined) waitingStashes.forget(folder)
        return outcome
      }),
    ),
    procedure('gitFinishMerge', ({ worktreeLocation, reapplyStashCommit }) =>
      change(worktreeLocation, async (folder) => {
        const stash = await heldStash(folder, reapplyStashCommit)
        const outcome = await finishMerge(folder, stash)
        if (stash !== undefined && (await unfinishedCommand(folder)) !== 'merge')
          waitingStashes.forget(folder)
        return outcome
      }),
    ),
    procedure('cloneRepo', async ({ parentLocation, name, source }) => ({
      path: await cloneRepository(host, { parentPath: locationHostPath(parentLocation), name, source }),
    })),

    procedure('createFileCheckpoint', async ({ threadId, checkpointItemId, projectLocation }) => ({
      checkpoint: await checkpoints.create(locationHostPath(projectLocation), threadId, checkpointItemId),
    })),
    procedure('finalizeFileCheckpoint', async (payload) => {
      const {
        threadId,
        checkpointItemId: itemId,
        baseCheckpointItemId: baseItemId,
        projectLocation,
      } = payload
      const folder = locationHostPath(projectLocation)
      return { checkpoint: await checkpoints.finalize(folder, threadId, { itemId, baseItemId }) }
    }),
    procedure('listFileCheckpoints', ({ threadId }) => checkpoints.list(threadId)),
    procedure('listFilesToRevert', ({ threadId, checkpointItemId, projectLocation }) =>
      checkpoints.filesToRevert(locationHostPath(projectLocation), threadId, checkpointItemId),
    ),
    procedure('restoreFileCheckpoint', ({ threadId, checkpointItemId, projectLocation }) =>
      change(projectLocation, (folder) => checkpoints.restore(folder, threadId, checkpointItemId)),
    ),
  ]
}

/**
 * Returns the stash that a client remembers, unless it has been restored since, for example in a terminal.
 */
async function heldStash(folder: string, commit: string | undefined): Promise<string | undefined> {
  return commit !== undefined && (await isStashed(folder, checkRef(commit))) ? commit : undefined
}

const at = (location: ProjectLocation, signal: AbortSignal) => ({
  folder: locationHostPath(location),
  location,
  signal,
})

/**
 * Links a thread to the new worktree for which it is waiting. The client normally does this, but may
 * be closed before it gets the answer. The user finds the changes that were moved to the worktree
 * only through this thread.
 */
function bindWaitingThread(
  { catalog }: HostContext,
  folder: string,
  { path, branch }: { path: string; branch: string },
): void {
  const isOfFolder = (projectId: string) => {
    const project = catalog.project(projectId)
    return project !== undefined && locationHostPath(project.location) === folder
  }
  const waiting = catalog
    .threads()
    .find(
      (thread) => thread.worktreeBranch === branch && !thread.worktreePath && isOfFolder(thread.projectId),
    )
  if (waiting) catalog.saveThread({ ...waiting, worktreePath: path })
}
