/* What the stand-in knows, as plain data. Tests read and change it at will; what is derived from git is not here. */

export type ForgePerson = { login: string; name?: string; isTeam?: boolean }

/** `by` are logins. */
export type ForgeReaction = { content: string; by: string[] }

export type ForgeComment = {
  id: string
  author: string
  body: string
  createdAt: string
  reactions: ForgeReaction[]
  /** Of a review that its author has not submitted yet. */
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
  /** Such as `APPROVED`. */
  state: string
  body: string
  submittedAt: string
}

/** Something that happened, under the schema's own name for it. */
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
  /** It waits in the merge queue. */
  isQueued?: boolean
  isCrossRepository: boolean
  /** The fork that it comes from. */
  headRepository?: string
  createdAt: string
  updatedAt: string
  closedAt?: string
  mergedAt?: string
  mergedBy?: string
  /** Names. */
  labels: string[]
  /** Logins. */
  requested: string[]
  reactions: ForgeReaction[]
  comments: ForgeComment[]
  reviews: ForgeReview[]
  threads: ForgeThread[]
  events: ForgeEvent[]
  /** By path: the file's content when the viewer marked it. */
  viewed: Map<string, string>
  /** As the stand-in last saw it; a merged or closed one keeps its own. */
  headOid: string
  baseOid: string
}

export type ForgeLabel = { id: string; name: string; color: string; description?: string }

/** A workflow's run with its jobs, in the form in which REST tells of them. Its jobs are the checks of its commit. */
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

/** What the repository asks for before a merge. The viewer is an administrator and may merge without. */
export type ForgeRules = {
  needsReview?: boolean
  needsChecks?: boolean
  needsNewestBase?: boolean
  hasMergeQueue?: boolean
  /** How often it is asked before it has worked out what stands in the way of a merge. */
  looksUntilKnown?: number
  /** For tokens that were only given some rights. */
  hidesChecks?: 'all' | 'each'
}
