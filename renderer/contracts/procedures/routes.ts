import type { Scope } from '../wire/scopes.ts'

/*
 * Which procedures may run on another desktop, who owns the call and what a paired client must be allowed to do.
 * A name in none of these tables always runs on the local host.
 */

/** Where a payload names the desktop that a call belongs to. */
export type RemoteOwnerKind =
  | 'desktop'
  | 'thread'
  | 'project'
  | 'projectLocation'
  | 'optionalProjectLocation'
  | 'worktreeLocation'
  | 'parentLocation'
  | 'location'
  | 'runtime'
  | 'skillLocations'
  | 'none'

export type RemoteRouteScope = Extract<Scope, 'session:read' | 'session:operate' | 'projects:manage'>

/** The most that a payload may hold. Those who may only read send little; users write and paste much. */
export type PayloadSize = '64 KB' | '1 MB' | '4 MB' | '64 MB'

export type RemoteRouteEntry = {
  readonly scope: RemoteRouteScope
  readonly size: PayloadSize
  readonly owner: RemoteOwnerKind
  readonly timeout?: 'long'
  readonly mutation?: true
}

const routes = [
  {
    owner: 'desktop',
    scope: 'session:read',
    size: '64 KB',
    names: [
      'getProviderUsage',
      'resolveLinkMetadata',
      'fetchImage',
      'getLatestAgentVersion',
      'resolveAgentAccount',
      'getAgentConfigDefaults',
      'getNativeMcpSetup',
      'getAgentHookPluginStatuses',
      'listSkillMarketplace',
    ],
  },
  {
    owner: 'desktop',
    scope: 'session:operate',
    size: '4 MB',
    names: [
      'hexVoice',
      'refreshProviderUsage',
      'applyNativeMcpSetup',
      'reloadAgentMcpServers',
      'installAgentHookPlugin',
      'uninstallAgentHookPlugin',
      'manageAgentPlugins',
      'manageAgentCredentials',
      'manageModelProviders',
      'refreshAgentStatuses',
      'listAcpRegistry',
      'installAcpRegistryAgent',
      'removeAcpRegistryAgent',
      'updateAgentBinary',
      'updateAcpRegistryAgent',
      'setAcpRegistryAgentAuth',
      'authenticateAcpAgent',
      'logoutAcpAgent',
      'pluginCatalog',
      'pluginAccounts',
    ],
  },
  {
    owner: 'desktop',
    scope: 'projects:manage',
    size: '4 MB',
    names: ['listImportableSessions'],
  },
  {
    owner: 'thread',
    scope: 'session:read',
    size: '64 KB',
    names: [
      'listThreadSessionActions',
      'getThreadFollowUpQueue',
      'listFileCheckpoints',
      'listFilesToRevert',
      'subagentSubscribe',
      'subagentUnsubscribe',
      'readTerminalScrollback',
      'readTerminalSize',
      'readTerminalSnapshot',
      'readThreadBackgroundTasks',
    ],
  },
  {
    owner: 'thread',
    scope: 'session:operate',
    size: '4 MB',
    names: [
      'invokeThreadSessionAction',
      'rollbackThreadConversation',
      'removeQueuedThreadFollowUp',
      'reorderQueuedThreadFollowUp',
      'steerQueuedThreadFollowUp',
      'pauseThreadFollowUps',
      'resumeThreadFollowUps',
      'createFileCheckpoint',
      'finalizeFileCheckpoint',
      'restoreFileCheckpoint',
      'controlMcpApp',
      'createRevertAnchor',
      'restoreToRevertAnchor',
      'cancelExtractContext',
      'connectThreadVoice',
      'disconnectThreadVoice',
    ],
  },
  {
    owner: 'thread',
    scope: 'session:operate',
    size: '64 MB',
    names: ['queueThreadFollowUp', 'editQueuedThreadFollowUp', 'stageThreadInput', 'extractContext'],
  },
  {
    owner: 'project',
    scope: 'session:operate',
    size: '4 MB',
    names: ['gitWatchWorktrees', 'gitUnwatchProject'],
  },
  {
    owner: 'project',
    scope: 'projects:manage',
    size: '4 MB',
    names: ['relocateProject'],
  },
  {
    owner: 'projectLocation',
    scope: 'session:read',
    size: '1 MB',
    names: [
      'searchProjectFiles',
      'findProjectPaths',
      'listProjectTree',
      'searchProjectTree',
      'readProjectFile',
      'detectSetupScript',
      'getGitStatus',
      'getGitDiff',
      'getGitFileContent',
      'gitListBranches',
      'gitListWorktrees',
      'gitProjectSnapshot',
      'gitWorktreeStatusBatch',
      'gitGetWorktreeSourceBranch',
      'gitWorktreeSourceBranchBatch',
      'gitGetWorktreeOwner',
      'ghCheckAvailable',
      'ghGetPrForBranch',
      'ghPollPullRequests',
      'ghListPrs',
      'forgeGetRepository',
      'forgeGetPrViewedFiles',
      'forgeGetPrReviewGuide',
      'forgeGetPrForBranch',
      'forgeListPrs',
      'forgeListPullRequests',
      'forgeGetPrChecks',
      'forgeGetPrFiles',
      'forgeGetPrDiff',
      'forgeGetPrDetails',
      'forgeGetPrReviewComments',
      'forgeListPullRequestsInState',
      'forgeListPrLabelCandidates',
      'forgeListPrReviewerCandidates',
      'forgeGetPrCommitDiff',
      'ghListPullRequests',
      'ghGetPrChecks',
      'ghGetPrFiles',
      'ghGetPrDiff',
      'ghGetPrDetails',
      'ghGetPrReviewComments',
      'ghListWorkflows',
      'ghListWorkflowRuns',
      'ghGetWorkflowRun',
      'ghGetWorkflowDefinition',
    ],
  },
  // Names each new file, and a forgotten folder of packages has many.
  { owner: 'projectLocation', scope: 'session:read', size: '4 MB', names: ['getGitDiffBatch'] },
  {
    owner: 'projectLocation',
    scope: 'session:operate',
    size: '4 MB',
    names: [
      'prewarmAgent',
      'createProjectEntry',
      'renameProjectEntry',
      'moveProjectEntry',
      'deleteProjectEntry',
      'forgeWritePrReviewGuide',
      'forgeSetPrFileViewed',
      'forgeEditPrComment',
      'gitStage',
      'gitUnstage',
      'gitRevert',
      'gitStageAll',
      'gitUnstageAll',
      'gitRevertAll',
      'gitAllowPrograms',
      'gitCommit',
      'gitInit',
      'gitAddRemote',
      'generateCommitMessage',
      'cancelCommitMessage',
      'generatePrSummary',
      'gitFetch',
      'gitPull',
      'gitPullRebase',
      'gitPush',
      'gitSync',
      'gitSyncRebase',
      'gitSwitchBranch',
      'gitDeleteBranch',
      'gitAddWorktree',
      'gitRemoveWorktree',
      'gitPruneWorktrees',
      'gitMergeToSource',
      'ghCreatePr',
      'forgeCreatePr',
      'forgeMergePr',
      'forgeMergePrAtHead',
      'forgeClosePr',
      'forgeReopenPr',
      'forgeMarkPrReady',
      'forgeSubmitPrReview',
      'forgeUpdatePrBranch',
      'forgePostPrComment',
      'forgeEditPr',
      'forgeSetPrLabels',
      'forgeRequestPrReviewers',
      'forgeConvertPrToDraft',
      'forgeSetPrReaction',
      'forgeSubmitPrReviewDraft',
      'ghMergePr',
      'ghMergePrAtHead',
      'ghClosePr',
      'ghReopenPr',
      'ghMarkPrReady',
      'ghSubmitPrReview',
      'ghUpdatePrBranch',
      'ghPostPrComment',
      'ghDispatchWorkflow',
      'ghRerunWorkflowRun',
      'ghCancelWorkflowRun',
      'ghDeleteWorkflowRun',
      'gitWatchProject',
      'lspStart',
    ],
  },
  {
    owner: 'projectLocation',
    scope: 'session:operate',
    size: '64 MB',
    names: ['writeProjectFile', 'generateTitle', 'startThread', 'ensureThreadRunning'],
  },
  {
    owner: 'projectLocation',
    scope: 'projects:manage',
    size: '4 MB',
    names: ['readAbsoluteFile', 'readExternalFile'],
  },
  {
    owner: 'projectLocation',
    scope: 'projects:manage',
    size: '64 MB',
    names: ['writeExternalFile'],
  },
  {
    owner: 'optionalProjectLocation',
    scope: 'session:read',
    size: '64 KB',
    names: ['scanSkills', 'listPlugins', 'refreshPlugins', 'discoverExternalMcpServers', 'getMcpOauthStatus'],
  },
  {
    owner: 'optionalProjectLocation',
    scope: 'session:operate',
    size: '4 MB',
    names: [
      'setSkillEnabled',
      'deleteSkill',
      'installMarketplaceSkill',
      'probeMcpServer',
      'beginMcpServerOauth',
      'waitMcpServerOauth',
      'clearMcpServerOauth',
    ],
  },
  {
    owner: 'worktreeLocation',
    scope: 'session:operate',
    size: '4 MB',
    names: ['gitPullFromSource', 'gitAbortMerge', 'gitFinishMerge'],
  },
  {
    owner: 'parentLocation',
    scope: 'projects:manage',
    size: '4 MB',
    names: ['cloneRepo'],
  },
  {
    owner: 'location',
    scope: 'session:read',
    size: '64 KB',
    names: ['workflowGetRun', 'workflowAgentChat'],
  },
  {
    owner: 'skillLocations',
    scope: 'session:operate',
    size: '4 MB',
    names: ['importSkills'],
  },
  // For cloning: they name all that the user's account may see, private or not.
  {
    owner: 'runtime',
    scope: 'projects:manage',
    size: '64 KB',
    names: ['ghListAccounts', 'ghListRepos'],
  },
  {
    owner: 'none',
    scope: 'projects:manage',
    size: '4 MB',
    names: ['browseHostDirectory'],
  },
] as const satisfies readonly {
  owner: RemoteOwnerKind
  scope: RemoteRouteScope
  size: PayloadSize
  names: readonly string[]
}[]

export type RoutedProcedureName = (typeof routes)[number]['names'][number]

/** Network, agents and repositories may take minutes. */
const long: ReadonlySet<RoutedProcedureName> = new Set<RoutedProcedureName>([
  'manageAgentPlugins',
  'refreshAgentStatuses',
  'listAcpRegistry',
  'installAcpRegistryAgent',
  'removeAcpRegistryAgent',
  'updateAgentBinary',
  'updateAcpRegistryAgent',
  'authenticateAcpAgent',
  'pluginCatalog',
  'waitMcpServerOauth',
  'probeMcpServer',
  'controlMcpApp',
  'gitCommit',
  'generateCommitMessage',
  'generateTitle',
  'generatePrSummary',
  'gitFetch',
  'gitPull',
  'gitPullRebase',
  'gitPush',
  'gitSync',
  'gitSyncRebase',
  'gitAddWorktree',
  'gitMergeToSource',
  'gitPullFromSource',
  'gitFinishMerge',
  'ghCreatePr',
  'forgeCreatePr',
  'forgeMergePr',
  'forgeMergePrAtHead',
  'forgeSubmitPrReview',
  'forgeUpdatePrBranch',
  'forgeSubmitPrReviewDraft',
  'ghMergePr',
  'ghMergePrAtHead',
  'ghSubmitPrReview',
  'ghUpdatePrBranch',
  'startThread',
  'ensureThreadRunning',
])

/** Sent with the evidence of a mutation, so that a lost answer can be told from a refused call. */
const mutations: ReadonlySet<RoutedProcedureName> = new Set<RoutedProcedureName>([
  'hexVoice',
  'applyNativeMcpSetup',
  'reloadAgentMcpServers',
  'installAgentHookPlugin',
  'uninstallAgentHookPlugin',
  'manageAgentPlugins',
  'manageAgentCredentials',
  'manageModelProviders',
  'refreshAgentStatuses',
  'listAcpRegistry',
  'installAcpRegistryAgent',
  'removeAcpRegistryAgent',
  'updateAgentBinary',
  'updateAcpRegistryAgent',
  'setAcpRegistryAgentAuth',
  'authenticateAcpAgent',
  'logoutAcpAgent',
  'invokeThreadSessionAction',
  'controlMcpApp',
  'pluginCatalog',
  'pluginAccounts',
  'forgeWritePrReviewGuide',
  'forgeSetPrFileViewed',
  'forgeEditPrComment',
  'gitAddWorktree',
  'forgeCreatePr',
  'forgeMergePr',
  'forgeMergePrAtHead',
  'forgeClosePr',
  'forgeReopenPr',
  'forgeMarkPrReady',
  'forgeSubmitPrReview',
  'forgeUpdatePrBranch',
  'forgePostPrComment',
  'forgeEditPr',
  'forgeSetPrLabels',
  'forgeRequestPrReviewers',
  'forgeConvertPrToDraft',
  'forgeSetPrReaction',
  'forgeSubmitPrReviewDraft',
])

export const RemoteOwnerRouteTable = Object.fromEntries(
  routes.flatMap(({ owner, scope, size, names }) =>
    names.map((name) => {
      const entry: RemoteRouteEntry = {
        scope,
        owner,
        size,
        ...(long.has(name) && { timeout: 'long' }),
        ...(mutations.has(name) && { mutation: true }),
      }
      return [name, entry]
    }),
  ),
) as Readonly<Record<RoutedProcedureName, RemoteRouteEntry>>

const adapters = {
  project: [
    'dbGetProjectNotes',
    'dbSetProjectNotes',
    'getPrWatch',
    'checkPrWatch',
    'upsertPrWatch',
    'upsertForgePrWatch',
    'deletePrWatch',
    'syncPrWatchAgent',
  ],
  thread: [
    'dbGetThreadRuntimeItemsPage',
    'dbGetThreadPromptIndex',
    'dbTruncateThreadRuntimeAfter',
    'dbGetLatestThreadGoalItem',
    'dbGetThreadCompletedTurns',
    'dbGetThreadContextUsage',
    'revertCheckpoint',
    'sendThreadInput',
    'interruptThread',
    'controlThreadGoal',
    'setPendingSteer',
    'clearPendingSteer',
    'resolveThreadServerRequest',
  ],
  terminal: ['writeTerminal', 'resizeTerminal'],
  desktop: [
    'getAutomationsSnapshot',
    'getScheduleRunInbox',
    'updateScheduleRunState',
    'cancelScheduleRun',
    'getSchedules',
    'createSchedule',
    'updateSchedule',
    'deleteSchedule',
    'runScheduleNow',
    'getScheduleRuns',
  ],
} as const

export type RemoteAdapterOwner = keyof typeof adapters
export type AdapterProcedureName = (typeof adapters)[RemoteAdapterOwner][number]

/** Procedures that a paired desktop serves through requests of their own. A terminal is named by its shell, else its thread. */
export const REMOTE_ADAPTER_OWNERS = Object.fromEntries(
  Object.entries(adapters).flatMap(([owner, names]) => names.map((name) => [name, owner])),
) as Readonly<Record<AdapterProcedureName, RemoteAdapterOwner>>

export const FOLLOW_UP_QUEUE_PROCEDURES: ReadonlySet<string> = new Set<RoutedProcedureName>([
  'queueThreadFollowUp',
  'removeQueuedThreadFollowUp',
  'reorderQueuedThreadFollowUp',
  'editQueuedThreadFollowUp',
  'steerQueuedThreadFollowUp',
  'pauseThreadFollowUps',
  'resumeThreadFollowUps',
  'getThreadFollowUpQueue',
])

/** Installing, updating and signing in agents has a time limit of its own. */
export const AGENT_MAINTENANCE_PROCEDURES: ReadonlySet<string> = new Set<RoutedProcedureName>([
  'refreshAgentStatuses',
  'listAcpRegistry',
  'installAcpRegistryAgent',
  'removeAcpRegistryAgent',
  'updateAgentBinary',
  'updateAcpRegistryAgent',
  'authenticateAcpAgent',
  'manageAgentPlugins',
])

export function isRemoteRoutedProcedure(name: string): name is RoutedProcedureName {
  return Object.hasOwn(RemoteOwnerRouteTable, name)
}

export function hasRemoteProcedureAdapter(name: string): name is AdapterProcedureName {
  return Object.hasOwn(REMOTE_ADAPTER_OWNERS, name)
}

export function isFollowUpQueueProcedure(name: string): boolean {
  return FOLLOW_UP_QUEUE_PROCEDURES.has(name)
}

export function isAgentMaintenanceProcedure(name: string): boolean {
  return AGENT_MAINTENANCE_PROCEDURES.has(name)
}
