import * as z from 'zod'
import { count, flag, lazy, nonEmpty, text } from '../../kit.ts'
import { FileCheckpointSchema, FileCheckpointTurnSchema } from '../../records/threads/fileCheckpoint.ts'
import {
  BranchListSchema,
  GitStatusEntrySchema,
  WorktreeInfoListSchema,
} from '../../records/git/gitStatus.ts'
import { OnlyHereSchema } from '../../records/git/onlyHere.ts'
import { ProjectLocationSchema } from '../../records/projects/location.ts'
import { ProjectSchema } from '../../records/projects/project.ts'
import { ModelSelectionSchema } from '../../records/threads/threadConfig.ts'
import { defineProcedureGroup, VOID_RESULT } from '../define.ts'
import { manages, operates, reads } from '../remoteRoute.ts'

const inProject = lazy(() => z.object({ projectLocation: ProjectLocationSchema }))
const onFile = lazy(() => inProject.extend({ filePath: nonEmpty }))
/**
 * The input of actions on all changes. `shown` lists the changed files that the user saw. The host leaves
 * other files alone, because an agent may have changed them since. Without `shown`, the action is for all
 * changes.
 */
const onShown = lazy(() => inProject.extend({ shown: z.array(text).optional() }))
/**
 * The files and folders that the user has agreed to lose. The host refuses to delete or overwrite others of
 * which it can't keep a copy, and names them in its error (`no_copy`).
 */
const mayLose = lazy(() => z.array(nonEmpty).optional())
/**
 * The `revision` of each file to discard, by its path. The host discards nothing if one of them has changed,
 * because the user may confirm the question much later.
 */
const revisions = lazy(() => z.record(text, text).optional())
/**
 * The checkout that the user saw. An agent may have switched the branch since, so the host then refuses the
 * request.
 */
const seenBranch = lazy(() => z.object({ branch: text }))
const inWorktree = lazy(() => z.object({ worktreeLocation: ProjectLocationSchema }))
const onThread = lazy(() => z.object({ threadId: nonEmpty }))

const detail = lazy(() => z.enum(['summary', 'full']).optional())
const remote = lazy(() => nonEmpty.optional())

const pull = () =>
  inProject.extend({ remote, preserveLocalChanges: flag.optional(), asSeen: seenBranch.optional() })
const sync = () => inProject.extend({ remote, asSeen: seenBranch.optional() })
/** The result of a sync. It is empty, because the client reads the new git status afterwards. */
const syncResult = () => z.object({})

const sourceBranch = () =>
  z.object({
    sourceBranch: text.nullish(),
    commitsAhead: count.optional(),
    /**
     * Number of commits on the source branch that aren't on this branch yet. The source branch is the one
     * from which this branch was created.
     */
    sourceAhead: count.optional(),
  })

/** What happened to the local changes that were stashed before a merge. */
const stashOutcome = () =>
  z.object({
    stashReapplied: flag.optional(),
    reapplyConflicting: flag.optional(),
    stashPreserved: flag.optional(),
    /** Commit id of the stash, if it still exists and can be applied. */
    keptStash: text.optional(),
    /** Files whose stashed changes couldn't be restored. The changes to all other files were restored. */
    leftInStash: z.array(text).optional(),
  })

const commitOutcome = () =>
  stashOutcome().extend({
    /**
     * The new commit. Its message can differ from the requested one, because a hook may have changed it.
     * Absent if git keeps no reflog, in which the host looks for the commit.
     */
    commit: z.object({ sha: nonEmpty, subject: text }).optional(),
  })

/** The ids of two git objects. The diff between them is what will be committed. */
const commitContents = () => z.string().regex(/^[\da-f]+:[\da-f]+$/)

const generator = () =>
  inProject.extend({
    agentKind: nonEmpty,
    selection: ModelSelectionSchema,
    /** English name of the language in which the agent writes the commit message, title or summary. */
    language: nonEmpty.optional(),
  })

/** A text that the user waits for, and can stop. */
const stoppableGenerator = () =>
  generator().extend({
    /** Identifies the request in `cancelWriting`. */
    requestId: nonEmpty.optional(),
  })

export const gitProcedures = defineProcedureGroup('supervisor', {
  createFileCheckpoint: {
    payload: () => onThread.extend({ checkpointItemId: nonEmpty, projectLocation: ProjectLocationSchema }),
    result: () => z.object({ checkpoint: FileCheckpointSchema }),
    remote: operates('thread'),
  },
  finalizeFileCheckpoint: {
    payload: () =>
      onThread.extend({
        checkpointItemId: nonEmpty,
        baseCheckpointItemId: nonEmpty,
        projectLocation: ProjectLocationSchema,
      }),
    result: () => z.object({ checkpoint: FileCheckpointTurnSchema }),
    remote: operates('thread'),
  },
  listFileCheckpoints: {
    payload: () => onThread.extend({ projectLocation: ProjectLocationSchema.optional() }),
    result: () =>
      z.object({ checkpoints: z.array(FileCheckpointSchema), turns: z.array(FileCheckpointTurnSchema) }),
    remote: reads('thread'),
  },
  /** Lists the files that would change if the user reverted the project to its state at a message. */
  listFilesToRevert: {
    payload: () => onThread.extend({ checkpointItemId: nonEmpty, projectLocation: ProjectLocationSchema }),
    result: () =>
      z.object({
        files: z.array(nonEmpty),
        /**
         * Those of `files` in which somebody else has edited the agent's changes. Reverting would undo these
         * edits too.
         */
        withOthersWork: z.array(nonEmpty).optional(),
        /** Those of `files` in which the agent's changes have already been pushed to a remote. */
        pushed: z.array(nonEmpty).optional(),
      }),
    remote: reads('thread'),
  },
  restoreFileCheckpoint: {
    payload: () => onThread.extend({ checkpointItemId: nonEmpty, projectLocation: ProjectLocationSchema }),
    result: VOID_RESULT,
    remote: operates('thread'),
  },

  getGitStatus: {
    payload: () => inProject.extend({ detail }),
    result: GitStatusEntrySchema,
    remote: reads('projectLocation'),
  },
  getGitDiff: {
    payload: () => onFile.extend({ staged: flag }),
    result: () => z.object({ diff: text }),
    remote: reads('projectLocation'),
  },
  getGitDiffBatch: {
    /** `untrackedPaths` are new files that git doesn't track yet. The returned diffs show them as added. */
    payload: () => inProject.extend({ untrackedPaths: z.array(nonEmpty) }),
    result: () => z.object({ staged: z.record(text, text), unstaged: z.record(text, text) }),
    // The payload lists every untracked file. These can be very many, for example if git doesn't ignore a
    // folder of installed packages, so the size limit is higher than usual.
    remote: reads('projectLocation', { size: '4 MB' }),
  },
  getGitFileContent: {
    payload: () => onFile.extend({ staged: flag }),
    result: () => z.object({ oldContent: text.optional(), newContent: text.optional() }),
    remote: reads('projectLocation'),
  },
  gitListBranches: {
    payload: () => inProject.extend({ includeRemote: flag }),
    result: BranchListSchema,
    remote: reads('projectLocation'),
  },
  gitListWorktrees: {
    payload: inProject,
    result: () => z.object({ worktrees: WorktreeInfoListSchema }),
    remote: reads('projectLocation'),
  },
  gitProjectSnapshot: {
    payload: () => inProject.extend({ includeGhCheck: flag }),
    /** Members are absent if the host couldn't read that part of the git state. */
    result: () =>
      z.object({
        status: GitStatusEntrySchema.optional(),
        branches: BranchListSchema.optional(),
        worktrees: WorktreeInfoListSchema.optional(),
        ghAvailable: flag.optional(),
      }),
    remote: reads('projectLocation'),
  },
  gitWorktreeStatusBatch: {
    payload: () => inProject.extend({ worktreePaths: z.array(nonEmpty), detail }),
    result: () => z.object({ statuses: z.record(text, GitStatusEntrySchema) }),
    remote: reads('projectLocation'),
  },
  gitGetWorktreeSourceBranch: {
    payload: () => inProject.extend({ branch: nonEmpty, sourceBranchOverride: nonEmpty.optional() }),
    result: sourceBranch,
    remote: reads('projectLocation'),
  },
  gitWorktreeSourceBranchBatch: {
    payload: () => inProject.extend({ branches: z.array(nonEmpty) }),
    result: () => z.object({ results: z.record(text, sourceBranch()) }),
    remote: reads('projectLocation'),
  },
  /**
   * Lists the work that would be lost if the worktree was removed. `onlyHere` contains all of it. The other
   * two members repeat the parts that users easily overlook: `repositories` inside the worktree with work
   * that exists nowhere else, and `changesOutside`, the uncommitted changes outside the project's folder, if
   * that folder is only a part of the worktree. May contact remotes.
   *
   * `ignored` lists what git has nothing of, because it ignores these files and folders. The host keeps the
   * worktree's whole folder for some time. Only if it can't, `lost` lists everything of which there is no copy
   * either.
   */
  gitListOwnWorkInside: {
    payload: () => inProject,
    result: () =>
      z.object({
        repositories: z.array(nonEmpty),
        changesOutside: z.array(nonEmpty).optional(),
        onlyHere: z.array(OnlyHereSchema).optional(),
        ignored: z.array(nonEmpty).optional(),
        lost: z.array(nonEmpty).optional(),
      }),
    remote: operates('projectLocation', { timeout: 'long' }),
  },
  /** Reads the token that identifies the owner of a worktree. It was stored when the worktree was created. */
  gitGetWorktreeOwner: {
    payload: () => inProject.extend({ branch: nonEmpty }),
    result: () => z.object({ ownerToken: text.nullish() }),
    remote: reads('projectLocation'),
  },

  gitStage: { payload: onFile, result: VOID_RESULT, remote: operates('projectLocation') },
  gitUnstage: { payload: onFile, result: VOID_RESULT, remote: operates('projectLocation') },
  gitRevert: {
    payload: () => onFile.extend({ mayLose, revisions }),
    result: VOID_RESULT,
    remote: operates('projectLocation'),
  },
  gitStageAll: { payload: onShown, result: VOID_RESULT, remote: operates('projectLocation') },
  gitUnstageAll: { payload: inProject, result: VOID_RESULT, remote: operates('projectLocation') },
  gitRevertAll: {
    payload: () => onShown.extend({ mayLose, revisions }),
    result: VOID_RESULT,
    remote: operates('projectLocation'),
  },
  /**
   * Allows programs that git would run because of the repository's own settings. Until the user agrees, they
   * don't run.
   */
  gitAllowPrograms: {
    payload: () => inProject.extend({ programs: z.array(nonEmpty) }),
    result: VOID_RESULT,
    remote: operates('projectLocation'),
  },
  /**
   * Records that the user trusts the files in a folder, so that agents and scripts that follow them may start
   * there. `branch` is a contributor's branch that the user allows, too.
   */
  trustFolder: {
    payload: () => inProject.extend({ branch: nonEmpty.optional() }),
    result: VOID_RESULT,
    remote: operates('projectLocation'),
  },
  /** Fails with `folder_not_trusted` if the user doesn't trust the folder's files yet. */
  requireTrustedFolder: {
    payload: inProject,
    result: VOID_RESULT,
    remote: operates('projectLocation'),
  },
  gitCommit: {
    payload: () =>
      onShown.extend({
        message: text,
        addAll: flag,
        /**
         * Commit id of a stash to restore after this commit. Set if local changes were stashed before a
         * merge.
         */
        reapplyStashCommit: nonEmpty.optional(),
        /** `gitCommitOutcome` can look up the result by this id, for example if the answer was lost. */
        requestId: nonEmpty.optional(),
        /**
         * The changes to commit, as returned by `generateCommitMessage`. The commit then has exactly these
         * changes, whatever was staged or written since.
         */
        contents: commitContents().optional(),
        /**
         * `revisions` has the `revision` of each file to commit, by its path. The host commits nothing if one
         * of them has changed. Not needed together with `contents`.
         */
        asSeen: seenBranch.extend({ revisions: z.record(text, text).optional() }).optional(),
      }),
    result: commitOutcome,
    remote: operates('projectLocation', { timeout: 'long' }),
  },
  /** Returns the result of an earlier `gitCommit`, or its error. Waits if the commit is still running. */
  gitCommitOutcome: {
    payload: () =>
      inProject.extend({
        requestId: nonEmpty,
        /**
         * Lets a host that no longer knows the request look for its commit in the history. `after` is the
         * commit that was checked out before the request. Only older hosts use the message.
         */
        sent: z.object({ message: text, after: z.hex().optional() }).optional(),
      }),
    /**
     * `made` is the result of the commit, or absent if the host doesn't know the request. `isMissing` is set
     * if the host has searched the history and found no such commit.
     */
    result: () => z.object({ made: commitOutcome().optional(), isMissing: flag.optional() }),
    remote: operates('projectLocation', { timeout: 'long' }),
  },
  gitInit: { payload: inProject, result: VOID_RESULT, remote: operates('projectLocation') },
  gitAddRemote: {
    /**
     * Fails with `no_repository_there` if no repository answers at the address, unless `isUnchecked` is set.
     */
    payload: () => inProject.extend({ remote: nonEmpty, url: nonEmpty, isUnchecked: flag.optional() }),
    result: VOID_RESULT,
    remote: operates('projectLocation', { timeout: 'long' }),
  },
  gitFetch: {
    /**
     * Fails with `folder_not_trusted` if the user doesn't trust the folder yet. Set `isRefresh` if they haven't
     * requested the fetch themselves, so that it does nothing there instead of asking them.
     */
    payload: () => inProject.extend({ remote: nonEmpty, prune: flag, isRefresh: flag.optional() }),
    result: VOID_RESULT,
    remote: operates('projectLocation', { timeout: 'long' }),
  },
  gitPull: { payload: pull, result: VOID_RESULT, remote: operates('projectLocation', { timeout: 'long' }) },
  gitPullRebase: {
    payload: pull,
    result: VOID_RESULT,
    remote: operates('projectLocation', { timeout: 'long' }),
  },
  gitPush: {
    payload: () =>
      inProject.extend({
        remote,
        branch: nonEmpty.optional(),
        setUpstream: flag.optional(),
        asSeen: seenBranch.optional(),
      }),
    result: VOID_RESULT,
    remote: operates('projectLocation', { timeout: 'long' }),
  },
  gitSync: { payload: sync, result: syncResult, remote: operates('projectLocation', { timeout: 'long' }) },
  gitSyncRebase: {
    payload: sync,
    result: syncResult,
    remote: operates('projectLocation', { timeout: 'long' }),
  },
  gitSwitchBranch: {
    /** If the branch only exists on remotes, `remote` selects one of them. */
    payload: () => inProject.extend({ branch: nonEmpty, createNew: flag, remote, mayLose }),
    result: () => z.object({ branch: text, tracking: text, ahead: count, behind: count }),
    remote: operates('projectLocation'),
  },
  gitDeleteBranch: {
    payload: () =>
      inProject.extend({
        branch: nonEmpty,
        force: flag,
        remote,
        expectedOwnerToken: nonEmpty.optional(),
      }),
    result: VOID_RESULT,
    remote: operates('projectLocation'),
  },
  gitAddWorktree: {
    payload: () =>
      inProject.extend({
        branch: nonEmpty,
        createBranch: flag,
        startPoint: nonEmpty.optional(),
        /** The parent folder of new worktrees. By default, the host's settings determine it. */
        worktreeRoot: nonEmpty.optional(),
        worktreeOmitRepoDir: flag.optional(),
        /** Ignored files to copy into the worktree, such as local settings. */
        copyIgnoredPatterns: z.array(nonEmpty).optional(),
        transferUncommitted: flag.optional(),
        keepChangesInSource: flag.optional(),
      }),
    result: () =>
      z.object({
        path: nonEmpty,
        branch: text.optional(),
        /** False if the uncommitted changes couldn't be transferred to the new worktree. */
        changesTransferred: flag.optional(),
        /** Submodules whose changes couldn't be transferred to the new worktree. */
        submodulesLeft: z.array(nonEmpty).optional(),
      }),
    remote: operates('projectLocation', { timeout: 'long', mutation: true }),
  },
  gitRemoveWorktree: {
    payload: () =>
      inProject.extend({
        path: nonEmpty,
        force: flag,
        deleteBranch: flag,
        expectedBranch: nonEmpty.optional(),
        expectedOwnerToken: nonEmpty.optional(),
      }),
    result: VOID_RESULT,
    remote: operates('projectLocation'),
  },
  gitPruneWorktrees: { payload: inProject, result: VOID_RESULT, remote: operates('projectLocation') },
  gitMergeToSource: {
    payload: () =>
      inProject.extend({
        worktreeLocation: ProjectLocationSchema,
        worktreeBranch: nonEmpty,
        sourceBranch: nonEmpty,
        /** The worktree's commit when the user decided to merge. The call fails if there is a newer one. */
        expectedWorktreeCommit: nonEmpty.optional(),
        /**
         * Set if the worktree stays after the merge. Otherwise the client removes it afterwards, so the call
         * fails if this would lose work that the merge doesn't include.
         */
        keepsWorktree: flag.optional(),
      }),
    result: () => z.object({ merged: flag, error: text.optional(), conflictFiles: z.array(text).optional() }),
    remote: operates('projectLocation', { timeout: 'long' }),
  },
  gitPullFromSource: {
    payload: () => inWorktree.extend({ sourceBranch: nonEmpty, preserveLocalChanges: flag }),
    result: () =>
      z.object({
        merged: flag,
        conflicting: flag.optional(),
        /** Whether local changes must be stashed before the merge. */
        needsStash: flag.optional(),
        error: text.optional(),
        conflictFiles: z.array(text).optional(),
        stashCommit: text.optional(),
        stashPreserved: flag.optional(),
        keptStash: text.optional(),
        leftInStash: z.array(text).optional(),
      }),
    remote: operates('worktreeLocation', { timeout: 'long' }),
  },
  gitAbortMerge: {
    payload: () =>
      inWorktree.extend({
        reapplyStashCommit: nonEmpty.optional(),
        /**
         * What the user saw when aborting: the unfinished git command and the current commit. The host
         * refuses if they have changed, because the request may arrive much later, when another command is
         * unfinished.
         */
        asSeen: z.object({ command: text.optional(), headSha: nonEmpty }).optional(),
      }),
    result: stashOutcome,
    remote: operates('worktreeLocation'),
  },
  gitFinishMerge: {
    payload: () => inWorktree.extend({ reapplyStashCommit: nonEmpty.optional() }),
    result: () => z.object({ success: flag, error: text.optional() }),
    remote: operates('worktreeLocation', { timeout: 'long' }),
  },

  generateCommitMessage: {
    payload: () =>
      stoppableGenerator().extend({
        /**
         * Set if the client will commit with the generated message right away. If there are open merge
         * conflicts, the host then returns an error instead of a message, because the commit would fail as
         * well.
         */
        isForCommit: flag.optional(),
        /**
         * Which changes the message should describe: all, or only those of the `shown` paths. If this is set,
         * the call also returns these changes as `contents` for the commit.
         */
        contentsOf: z.object({ shown: z.array(text).optional() }).optional(),
      }),
    /** `contents` is absent during a merge or rebase, and from older hosts. */
    result: () => z.object({ message: text, contents: commitContents().optional() }),
    remote: operates('projectLocation', { timeout: 'long' }),
  },
  generateTitle: {
    payload: () => generator().extend({ prompt: text }),
    result: () => z.object({ title: text }),
    remote: operates('projectLocation', { size: '64 MB', timeout: 'long' }),
  },
  generatePrSummary: {
    payload: () => stoppableGenerator().extend({ branch: nonEmpty, baseBranch: nonEmpty }),
    result: () => z.object({ title: text, description: text }),
    remote: operates('projectLocation', { timeout: 'long' }),
  },
  cancelWriting: {
    payload: () => inProject.extend({ requestId: nonEmpty }),
    result: VOID_RESULT,
    remote: operates('projectLocation'),
  },

  gitWatchProject: {
    payload: () => inProject.extend({ projectId: nonEmpty }),
    result: VOID_RESULT,
    remote: operates('projectLocation'),
  },
  gitWatchWorktrees: {
    payload: () => z.object({ projectId: nonEmpty, worktreePaths: z.array(nonEmpty) }),
    result: VOID_RESULT,
    remote: operates('project'),
  },
  gitUnwatchProject: {
    payload: () => z.object({ projectId: nonEmpty, releaseWslDistro: nonEmpty.optional() }),
    result: VOID_RESULT,
    remote: operates('project'),
  },
  /** Lists what stops working when the project is removed. */
  listWorkOfProject: {
    payload: () => z.object({ projectId: nonEmpty }),
    result: () =>
      z.object({
        /** Titles of the project's threads whose agents are working. */
        working: z.array(text),
        /** Titles of the project's threads with messages that wait for an agent. */
        waiting: z.array(text),
        /** Names of the project's enabled schedules. */
        schedules: z.array(text),
      }),
    remote: reads('project'),
  },
  /**
   * Lists the programs that run in the shells of a folder, also in those that other clients have started. The
   * user must know of them before the folder's terminals are closed. For a project, this includes its
   * worktrees. `program` is empty if its name is unknown.
   */
  listShellPrograms: {
    payload: inProject,
    result: () => z.object({ programs: z.array(z.object({ shellId: nonEmpty, program: text })) }),
    remote: reads('projectLocation'),
  },
  relocateProject: {
    payload: () => z.object({ projectId: nonEmpty, path: nonEmpty }),
    result: ProjectSchema,
    remote: manages('project'),
  },

  /* Moving a thread to another host: transfers what the other host's repository lacks. */
  threadTransferInspectGit: {
    payload: inProject,
    result: () =>
      z.object({
        /** Null if the project isn't in a git repository. */
        git: z
          .object({ repoIdentities: z.array(nonEmpty), changedFiles: count, branch: text.optional() })
          .nullable(),
      }),
  },
  threadTransferRepoProbe: {
    payload: () => inProject.extend({ repoIdentities: z.array(nonEmpty) }),
    result: () => z.object({ git: flag, sameRepository: flag }),
  },
  threadTransferGitHaves: {
    payload: inProject,
    result: () => z.object({ haves: z.array(nonEmpty) }),
  },
  threadTransferExportGit: {
    payload: () => inProject.extend({ transferId: nonEmpty, haves: z.array(nonEmpty) }),
    result: () =>
      z.object({
        packagePath: nonEmpty,
        /** Number of commits that the exported work is based on. The destination already has them. */
        basisCount: count,
        branch: text.optional(),
      }),
  },
  threadTransferImportGit: {
    payload: () => inProject.extend({ transferId: nonEmpty, packagePath: nonEmpty }),
    result: () => z.object({ worktreePath: nonEmpty, branch: text, branchRenamed: flag }),
  },
})
