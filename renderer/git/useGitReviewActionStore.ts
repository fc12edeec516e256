import * as z from 'zod'
import { create } from 'zustand'
import type { PrWatch } from '../contracts/records/automation/prWatch.ts'
import { worktreeKey } from '../state/git/prKeys.ts'
import { keepTyped } from '../state/persistence/keepInSession.ts'

export type ActionPhase =
  | 'generating-message'
  | 'committing'
  | 'pushing'
  | 'pulling'
  | 'syncing'
  | 'merging'
  | 'aborting-merge'
  | 'switching-branch'
  | 'moving-changes'
  | 'generating-pr-summary'
  | 'creating-pr'

/** A text with the agent and the model that wrote it. */
const GeneratedTextSchema = z.object({
  text: z.string(),
  /** The description of a pull request. Its title is in `text`. */
  body: z.string().optional(),
  provider: z.string(),
  model: z.string(),
})
export type GeneratedText = z.infer<typeof GeneratedTextSchema>

const SentCommitSchema = z.object({
  message: z.string(),
  /** The branch's last commit at the time when this commit was sent to the host. */
  headSha: z.string().optional(),
  /** The id by which the host finds the commit. Null if an older version of the app stored it. */
  requestId: z.string().nullable().default(null),
  pushAfter: z.boolean().default(false),
  // These fields are only read by older versions of the app, which would discard all stored texts without
  // them.
  branch: z.string(),
  ahead: z.number(),
})
export type SentCommit = z.infer<typeof SentCommitSchema>

const WritesForSchema = z.enum(['commit', 'pull-request'])

export type GitReviewPanelState = {
  commitMessage: string
  /** The commit that the host was asked to make, until the host answers. */
  sentCommit: SentCommit | null
  /**
   * The action that waits while an agent writes its text, such as a commit that needs a message. If the page
   * closes before the text is ready, the action isn't carried out.
   */
  writesFor: z.infer<typeof WritesForSchema> | null
  /** The merge message that git had prepared when the status was last read. */
  mergeMessageTemplate: string | null
  commitGen: GeneratedText | null
  /** The title and description for the form of the next pull request. */
  prTitle: string
  prBody: string
  prGen: GeneratedText | null
  /** The branch to merge the pull request into. Null for the default one. */
  prTargetBranch: string | null
  /**
   * How the new pull request is automated, according to the user's defaults: whether an agent fixes its
   * problems, and whether the host merges it. Only kept until the component that shows the pull request has
   * read it.
   */
  createdPrWatch: { prNumber: number; watch: PrWatch | null } | null
  /**
   * These eight flags only select the button that shows the running action. `actionPhase` is what keeps other
   * actions from starting.
   */
  isGenerating: boolean
  isGeneratingPr: boolean
  isCommitting: boolean
  isSyncing: boolean
  isMerging: boolean
  isPullingFromSource: boolean
  isAbortingMerge: boolean
  isCreatingPr: boolean
  /** Whether an agent takes so long to write a text that the panel offers to stop it. */
  offersToStop: boolean
  /**
   * The running action, which locks the checkout: neither git review nor the sidebar can start another one.
   */
  actionPhase: ActionPhase | null
  /**
   * The stash with the local changes from before a conflicting merge. Reapplied when the merge is committed
   * or aborted.
   */
  pullStashCommit: string | null
}

export const DEFAULT_GIT_REVIEW_PANEL_STATE: GitReviewPanelState = Object.freeze({
  commitMessage: '',
  sentCommit: null,
  writesFor: null,
  mergeMessageTemplate: null,
  commitGen: null,
  prTitle: '',
  prBody: '',
  prGen: null,
  prTargetBranch: null,
  createdPrWatch: null,
  isGenerating: false,
  isGeneratingPr: false,
  isCommitting: false,
  isSyncing: false,
  isMerging: false,
  isPullingFromSource: false,
  isAbortingMerge: false,
  isCreatingPr: false,
  offersToStop: false,
  actionPhase: null,
  pullStashCommit: null,
})

type GitReviewActionStore = {
  panels: Record<string, GitReviewPanelState>
  patch: (key: string, fields: Partial<GitReviewPanelState>) => void
  /**
   * Locks the checkout for an action. This function and the next two return false, and change nothing, if the
   * checkout isn't in the expected phase.
   */
  beginActionPhase: (key: string, phase: ActionPhase) => boolean
  transitionActionPhase: (key: string, from: ActionPhase, to: ActionPhase) => boolean
  clearActionPhase: (key: string, phase: ActionPhase) => boolean
}

/**
 * The typed texts and the running action of each checkout. They outlive the panels, which unmount at any
 * time.
 */
export const useGitReviewActionStore = create<GitReviewActionStore>()((set, get) => {
  function swapPhase(key: string, from: ActionPhase | null, to: ActionPhase | null): boolean {
    if (getGitReviewPanelState(key).actionPhase !== from) return false
    get().patch(key, { actionPhase: to })
    return true
  }
  return {
    panels: {},
    patch(key, fields) {
      const held = getGitReviewPanelState(key)
      const names = Object.keys(fields) as (keyof GitReviewPanelState)[]
      if (names.every((name) => held[name] === fields[name])) return
      set({ panels: { ...get().panels, [key]: { ...held, ...fields } } })
    },
    beginActionPhase: (key, phase) => swapPhase(key, null, phase),
    transitionActionPhase: swapPhase,
    clearActionPhase: (key, phase) => swapPhase(key, phase, null),
  }
})

/** The part of the state that is stored. Leaves out the running action, because it ends with the page. */
const KeptPanelSchema = z
  .object({
    commitMessage: z.string(),
    sentCommit: SentCommitSchema.nullable().default(null),
    writesFor: WritesForSchema.nullable().default(null),
    mergeMessageTemplate: z.string().nullable(),
    commitGen: GeneratedTextSchema.nullable(),
    prTitle: z.string(),
    prBody: z.string(),
    prGen: GeneratedTextSchema.nullable(),
    prTargetBranch: z.string().nullable(),
  })
  .transform((typed): GitReviewPanelState => ({ ...DEFAULT_GIT_REVIEW_PANEL_STATE, ...typed }))
const KeptSchema = z.object({ panels: z.record(z.string(), KeptPanelSchema) })
keepTyped(useGitReviewActionStore, 'quorvane-git-texts', KeptSchema)

/**
 * Returns the key of a checkout in this store. `statusKey` is the path of a worktree, or undefined for the
 * project's own folder.
 */
export const gitReviewPanelKey = (projectId: string, statusKey?: string): string =>
  statusKey === undefined ? projectId : worktreeKey(projectId, statusKey)

/**
 * Returns the key under which the texts and the target of a new pull request are stored. Each branch has a
 * separate key. Otherwise, texts for one branch could be sent with another that is checked out later.
 */
export const newPullRequestForm = (
  { storeKey }: { storeKey: string },
  { branch }: { branch: string },
): { storeKey: string } => ({ storeKey: `${storeKey}\0${branch}` })

export function getGitReviewPanelState(key: string): GitReviewPanelState {
  return useGitReviewActionStore.getState().panels[key] ?? DEFAULT_GIT_REVIEW_PANEL_STATE
}

export function useGitReviewPanelState(key: string): GitReviewPanelState {
  return useGitReviewActionStore(({ panels }) => panels[key] ?? DEFAULT_GIT_REVIEW_PANEL_STATE)
}
