/*
 * The data of the simulated forge. Tests may read and change it. What can be read from git isn't stored here.
 */

export type ForgePerson = { login: string; name?: string; isTeam?: boolean }

/** `by` contains logins. */
export type ForgeReaction = { content: string; by: string[] }

export type ForgeComment = {
  id: string
  author: string
  body: string
  createdAt: string
  reactions: ForgeReaction[]
  /** Set in a review that its author hasn't submitted yet. */
  state?: 'PENDING'
}

export type ForgeThread = {
  id: string
  path: string
  line?: number
  side: 'LEFT' | 'RIGHT'
  isResolved: boolean
  isOutdated: boolean
  comments: ForgeComment[]
}

export type ForgeReview = {
  id: string
  author: string
  /** The review's verdict, such as `APPROVED`. */
  state: string
  body: string
  submittedAt: string
}

/** An event in the timeline of a pull request. `__typename` is its type in the forge's GraphQL schema. */
export type ForgeEvent = { __typename: string; id: string; createdAt: string; actor: string } & Record<
  string,
  unknown
>

export type ForgePullRequest = {
  id: string
  number: number
  title: string
  body: string
  author: string
  head: string
  base: string
  state: 'OPEN' | 'CLOSED' | 'MERGED'
  isDraft: boolean
  /** Whether the pull request is in the merge queue. */
  isQueued?: boolean
  isCrossRepository: boolean
  /** The fork that contains the branch. */
  headRepository?: string
  createdAt: string
  updatedAt: string
  closedAt?: string
  mergedAt?: string
  mergedBy?: string
  /** The names of the labels. */
  labels: string[]
  /** The logins of the requested reviewers. */
  requested: string[]
  reactions: ForgeReaction[]
  comments: ForgeComment[]
  reviews: ForgeReview[]
  threads: ForgeThread[]
  events: ForgeEvent[]
  /**
   * The files that the logged-in user has marked as viewed. Keyed by path, with the output of `git ls-tree`
   * at that time, which shows whether a file has changed since.
   */
  viewed: Map<string, string>
  /**
   * The newest commits of the pull request's branch and its target branch. They no longer change once the
   * pull request is merged or closed.
   */
  headOid: string
  baseOid: string
}

export type ForgeLabel = { id: string; name: string; color: string; description?: string }

/**
 * A workflow's run with its jobs, in the format of the REST API. The jobs are the checks of the run's commit.
 */
export type ForgeRun = {
  id: number
  workflow_id: number
  name: string
  display_title: string
  run_number: number
  run_attempt: number
  /** `queued`, `in_progress` or `completed`. */
  status: string
  conclusion: string | null
  event: string
  head_branch: string
  head_sha: string
  created_at: string
  run_started_at: string
  updated_at: string
  html_url: string
  jobs: ForgeJob[]
}

export type ForgeJob = {
  id: number
  name: string
  status: string
  conclusion: string | null
  started_at: string | null
  completed_at: string | null
  html_url: string
  steps: { number: number; name: string; status: string; conclusion: string | null }[]
}

export type ForgeWorkflow = { id: number; name: string; path: string; state: string }

/**
 * What the repository requires before a merge. The logged-in user is an administrator, who may merge anyway.
 */
export type ForgeRules = {
  needsReview?: boolean
  needsChecks?: boolean
  needsNewestBase?: boolean
  hasMergeQueue?: boolean
  /** How many queries it takes until the forge knows whether a pull request can be merged. */
  looksUntilKnown?: number
  /**
   * Simulates a token without the right to read checks. The forge refuses either the whole list or each
   * check.
   */
  hidesChecks?: 'all' | 'each'
}
