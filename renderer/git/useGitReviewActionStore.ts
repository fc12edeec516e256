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

/** A text, and the agent that wrote it. */
const GeneratedTextSchema = z.object({
  text: z.string(),
  /** Of a pull request, whose title is the text. */
  body: z.string().optional(),
  provider: z.string(),
  model: z.string(),
})
export type GeneratedText = z.infer<typeof GeneratedTextSchema>

const SentCommitSchema = z.object({
  message: z.string(),
  /** The commit that was checked out before. */
  headSha: z.string().optional(),
  /** The host finds the commit by it. Earlier versions set it to null. */
  requestId: z.string().nullable().default(null),
  pushAfter: z.boolean().default(false),
  // Only for earlier versions, which would drop all kept texts without them.
  branch: z.string(),
  ahead: z.number(),
})
export type SentCommit = z.infer<typeof SentCommitSchema>

const WritesForSchema = z.enum(['commit', 'pull-request'])

export type GitReviewPanelState = {
  commitMessage: string
  /** What the host was asked to commit, until it has answered. */
  sentCommit: SentCommit | null
  /** What follows by itself once an agent has written the text for it, unless the page is gone by then. */
  writesFor: z.infer<typeof WritesForSchema> | null
  /** What git had prepared for the merge when the status was last seen. */
  mergeMessageTemplate: string | null
  commitGen: GeneratedText | null
  /** What the next pull request will say. */
  prTitle: string
  prBody: string
  prGen: GeneratedText | null
  /** Null for the usual one. */
  prTargetBranch: string | null
  /** What the last new pull request does by itself. Its row takes it over. */
  createdPrWatch: { prNumber: number; watch: PrWatch | null } | null
  /** These eight only tell which button shows what holds the lock. */
  isGenerating: boolean
  isGeneratingPr: boolean
  isCommitting: boolean
  isSyncing: boolean
  isMerging: boolean
  isPullingFromSource: boolean
  isAbortingMerge: boolean
  isCreatingPr: boolean
  /** The one lock of the checkout. Git review, the sidebar's rows and their dialogs share it. */
  actionPhase: ActionPhase | null
  /** Local changes set aside for a merge that has conflicts. They come back when it is committed or given up. */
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
  actionPhase: null,
  pullStashCommit: null,
})

type GitReviewActionStore = {
  panels: Record<string, GitReviewPanelState>
  patch: (key: string, fields: Partial<GitReviewPanelState>) => void
  /** These three tell whether the lock was as expected, and change nothing otherwise. */
  beginActionPhase: (key: string, phase: ActionPhase) => boolean
  transitionActionPhase: (key: string, from: ActionPhase, to: ActionPhase) => boolean
  clearActionPhase: (key: string, phase: ActionPhase) => boolean
}

/** What is typed and what runs for each checkout. It outlives the panels, which come and go. */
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

/** What was typed. What runs is the page's own, and ends with it. */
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

/** `statusKey` is the path of a worktree. */
export const gitReviewPanelKey = (projectId: string, statusKey?: string): string =>
  statusKey === undefined ? projectId : worktreeKey(projectId, statusKey)

/**
 * Where the texts and the target of a new pull request are kept. They belong to one branch, and would else be sent unseen with
 * the next one that is checked out there.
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
