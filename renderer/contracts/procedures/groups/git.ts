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
 * Something is done with all changes, and an agent may be writing at the same moment: only these are meant, which the user
 * was shown. All there are, where nobody looked.
 */
const onShown = lazy(() => inProject.extend({ shown: z.array(text).optional() }))
const inWorktree = lazy(() => z.object({ worktreeLocation: ProjectLocationSchema }))
const onThread = lazy(() => z.object({ threadId: nonEmpty }))

const detail = lazy(() => z.enum(['summary', 'full']).optional())
const remote = lazy(() => nonEmpty.optional())

const pull = () => inProject.extend({ remote, preserveLocalChanges: flag.optional() })
const sync = () => inProject.extend({ remote })
/** Nobody needs to know what a sync did: a fresh status follows it. */
const syncResult = () => z.object({})

const sourceBranch = () =>
  z.object({
    sourceBranch: text.nullish(),
    commitsAhead: count.optional(),
    /** Commits of the source branch that the branch lacks. */
    sourceAhead: count.optional(),
  })

/** What became of the local changes that were set aside before a merge. */
const stashOutcome = () =>
  z.object({
    stashReapplied: flag.optional(),
    reapplyConflicting: flag.optional(),
    stashPreserved: flag.optional(),
    /** The commit of the stash that still has them all. */
    keptStash: text.optional(),
    /** Only these changes are still in the stash. */
    leftInStash: z.array(text).optional(),
  })

const commitOutcome = () =>
  stashOutcome().extend({
    /** The new commit, where git keeps a reflog. Hooks may have changed its message. */
    commit: z.object({ sha: nonEmpty, subject: text }).optional(),
  })

/** Two git objects, between which a host finds the changes. */
const commitContents = () => z.string().regex(/^[\da-f]+:[\da-f]+$/)

const generator = () =>
  inProject.extend({
    agentKind: nonEmpty,
    selection: ModelSelectionSchema,
    /** English name of the language to write in. */
    language: nonEmpty.optional(),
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
  /** The files that going back to the message would change. */
  listFilesToRevert: {
    payload: () => onThread.extend({ checkpointItemId: nonEmpty, projectLocation: ProjectLocationSchema }),
    result: () =>
      z.object({
        files: z.array(nonEmpty),
        /** Of these, others have changed what the agent did, and that goes back too. */
        withOthersWork: z.array(nonEmpty).optional(),
        /** Of these, remotes have what the agent did. */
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
    /** Untracked files come out as added ones. */
    payload: () => inProject.extend({ untrackedPaths: z.array(nonEmpty) }),
    result: () => z.object({ staged: z.record(text, text), unstaged: z.record(text, text) }),
    // Names each new file, and a forgotten folder of packages has many.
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
    /** What could not be read is absent. */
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
   * What would be lost with a worktree. `onlyHere` has all of it. The other two name what nobody thinks of: repositories inside
   * it that hold what is nowhere else, and uncommitted changes beside a project that is a part of it. May ask remotes.
   */
  gitListOwnWorkInside: {
    payload: () => inProject,
    result: () =>
      z.object({
        repositories: z.array(nonEmpty),
        changesOutside: z.array(nonEmpty).optional(),
        onlyHere: z.array(OnlyHereSchema).optional(),
      }),
    remote: operates('projectLocation', { timeout: 'long' }),
  },
  /** The token that the worktree's maker left with it, by which others can tell whose it is. */
  gitGetWorktreeOwner: {
    payload: () => inProject.extend({ branch: nonEmpty }),
    result: () => z.object({ ownerToken: text.nullish() }),
    remote: reads('projectLocation'),
  },

  gitStage: { payload: onFile, result: VOID_RESULT, remote: operates('projectLocation') },
  gitUnstage: { payload: onFile, result: VOID_RESULT, remote: operates('projectLocation') },
  gitRevert: { payload: onFile, result: VOID_RESULT, remote: operates('projectLocation') },
  gitStageAll: { payload: onShown, result: VOID_RESULT, remote: operates('projectLocation') },
  gitUnstageAll: { payload: inProject, result: VOID_RESULT, remote: operates('projectLocation') },
  gitRevertAll: { payload: onShown, result: VOID_RESULT, remote: operates('projectLocation') },
  /** Lets git start these commands, which the repository's own settings name. */
  gitAllowPrograms: {
    payload: () => inProject.extend({ programs: z.array(nonEmpty) }),
    result: VOID_RESULT,
    remote: operates('projectLocation'),
  },
  gitCommit: {
    payload: () =>
      onShown.extend({
        message: text,
        addAll: flag,
        /** Changes set aside for a merge, to be put back once it is committed. */
        reapplyStashCommit: nonEmpty.optional(),
        /** By which its outcome can be asked for. */
        requestId: nonEmpty.optional(),
        /** As `generateCommitMessage` has answered them. The commit takes exactly these changes, whatever was staged or written since. */
        contents: commitContents().optional(),
      }),
    result: commitOutcome,
    remote: operates('projectLocation', { timeout: 'long' }),
  },
  /** Waits for a commit that is under way, and fails like it. */
  gitCommitOutcome: {
    payload: () =>
      inProject.extend({
        requestId: nonEmpty,
        /** `after` is the commit that was checked out before. Hosts of earlier versions look for the message. */
        sent: z.object({ message: text, after: z.hex().optional() }).optional(),
      }),
    /** Without `made`, the host knows nothing of it. `isMissing`: there is no such commit. */
    result: () => z.object({ made: commitOutcome().optional(), isMissing: flag.optional() }),
    remote: operates('projectLocation', { timeout: 'long' }),
  },
  gitInit: { payload: inProject, result: VOID_RESULT, remote: operates('projectLocation') },
  gitAddRemote: {
    payload: () => inProject.extend({ remote: nonEmpty, url: nonEmpty }),
    result: VOID_RESULT,
    remote: operates('projectLocation'),
  },
  gitFetch: {
    payload: () => inProject.extend({ remote: nonEmpty, prune: flag }),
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
    payload: () => inProject.extend({ remote, branch: nonEmpty.optional(), setUpstream: flag.optional() }),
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
    /** `remote`: whose branch is meant where only remotes have it. */
    payload: () => inProject.extend({ branch: nonEmpty, createNew: flag, remote }),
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
        /** Where new worktrees go, when not beside the repository. */
        worktreeRoot: nonEmpty.optional(),
        worktreeOmitRepoDir: flag.optional(),
        /** Ignored files that the worktree needs too, such as local settings. */
        copyIgnoredPatterns: z.array(nonEmpty).optional(),
        transferUncommitted: flag.optional(),
        keepChangesInSource: flag.optional(),
      }),
    result: () =>
      z.object({
        path: nonEmpty,
        branch: text.optional(),
        /** False when uncommitted changes could not be carried over. */
        changesTransferred: flag.optional(),
        /** Submodules whose changes stayed behind. */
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
        /** Refused when the worktree has moved on since the user decided. */
        expectedWorktreeCommit: nonEmpty.optional(),
        /** Refused otherwise when removing the worktree would lose work that no merge takes along. */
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
        /** Local changes stand in the way of the merge. */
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
    payload: () => inWorktree.extend({ reapplyStashCommit: nonEmpty.optional() }),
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
      generator().extend({
        /** By which it can be cancelled. */
        requestId: nonEmpty.optional(),
        /** The commit follows at once. It would be refused over open conflicts, and so is this. */
        isForCommit: flag.optional(),
        /** Describes all changes, or those that the user was shown, and answers them as the contents of the commit. */
        contentsOf: z.object({ shown: z.array(text).optional() }).optional(),
      }),
    /** Without `contents` in the middle of a merge or rebase, and from hosts of earlier versions. */
    result: () => z.object({ message: text, contents: commitContents().optional() }),
    remote: operates('projectLocation', { timeout: 'long' }),
  },
  cancelCommitMessage: {
    payload: () => inProject.extend({ requestId: nonEmpty }),
    result: VOID_RESULT,
    remote: operates('projectLocation'),
  },
  generateTitle: {
    payload: () => generator().extend({ prompt: text }),
    result: () => z.object({ title: text }),
    remote: operates('projectLocation', { size: '64 MB', timeout: 'long' }),
  },
  generatePrSummary: {
    payload: () => generator().extend({ branch: nonEmpty, baseBranch: nonEmpty }),
    result: () => z.object({ title: text, description: text }),
    remote: operates('projectLocation', { timeout: 'long' }),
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
  /** What ends when the project is removed, or can't run without it. */
  listWorkOfProject: {
    payload: () => z.object({ projectId: nonEmpty }),
    result: () =>
      z.object({
        /** Titles of threads whose agents are at work. */
        working: z.array(text),
        /** Titles of threads in which messages wait for an agent. */
        waiting: z.array(text),
        /** Names of schedules that are switched on. */
        schedules: z.array(text),
      }),
    remote: reads('project'),
  },
  relocateProject: {
    payload: () => z.object({ projectId: nonEmpty, path: nonEmpty }),
    result: ProjectSchema,
    remote: manages('project'),
  },

  /* Moving a thread to another host: what its repository holds that the other one lacks. */
  threadTransferInspectGit: {
    payload: inProject,
    result: () =>
      z.object({
        /** Null outside a repository. */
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
        /** How many of the other side's commits the package builds on. */
        basisCount: count,
        branch: text.optional(),
      }),
  },
  threadTransferImportGit: {
    payload: () => inProject.extend({ transferId: nonEmpty, packagePath: nonEmpty }),
    result: () => z.object({ worktreePath: nonEmpty, branch: text, branchRenamed: flag }),
  },
})
