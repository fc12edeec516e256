/*
 * Simulates one repository of a code forge by pairing a real bare git folder with records in
 * memory. Commits, branches, diffs and merges come from running git, while pull requests, labels,
 * workflows and runs are lists on the returned object, which its methods extend. The methods share
 * an id counter, a git runner and a cache of git's answers. The merge base, the changed files and
 * the merged tree are computed from the ids stored in a pull request, so after a push
 * `followPushes` has to run before they are up to date.
 */
import { execFileSync } from 'node:child_process'
import type {
  ForgeEvent,
  ForgeLabel,
  ForgePullRequest,
  ForgeRules,
  ForgeRun,
  ForgeWorkflow,
} from './records.ts'

export type ForgeRepository = ReturnType<typeof createRepository>

export type NewPullRequest = { title: string; head: string } & Partial<
  Omit<ForgePullRequest, 'title' | 'head'>
>

/** A repository of the simulated forge: a real bare repository, and the records of what users did there. */
export function createRepository(options: {
  owner: string
  name: string
  /**
   * Must already hold a bare repository, because every git command here runs in it and none
   * creates it.
   */
  folder: string
  viewer: string
  parent?: string | undefined
}) {
  const { owner, name, folder, viewer, parent } = options
  let lastId = 0
  // A fork has the same name as its parent, so its ids also contain the owner.
  const place = parent ? `${owner}_${name}` : name
  // One counter serves all kinds: in `shop`, the repository is `R_shop_1` and a pull request
  // opened next is `PR_shop_2`. A fork owned by `ada` starts with `R_ada_shop_1`.
  const nextId = (kind: string) => `${kind}_${place}_${++lastId}`

  // Passes a name and an email address so that commands work on a machine without git settings. A
  // failing command throws, as does output of more than 256 MiB.
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=Forge', '-c', 'user.email=forge@example.com', ...args], {
      cwd: folder,
      encoding: 'utf8',
      stdio: 'pipe',
      maxBuffer: 1 << 28,
    })
  const remembered = new Map<string, string>()
  /** Runs git with a cache. Only use this for questions about commits, which never change. */
  const read = (...args: string[]) => {
    // An argument can't contain a null character, so `['a b']` and `['a', 'b']` get different
    // keys.
    const key = args.join('\0')
    // With `??`, an empty answer, such as a diff without changes, also counts as known. If git
    // fails, it throws before anything is stored, so the same question is asked again next time.
    const known = remembered.get(key) ?? git(...args)
    remembered.set(key, known)
    return known
  }
  // Asks git each time, since branches move. `^{commit}` turns an annotated tag into its commit
  // and rejects anything that doesn't lead to one.
  const resolve = (ref: string) => {
    try {
      return git('rev-parse', '--verify', '--quiet', `${ref}^{commit}`).trim()
    } catch {
      return undefined
    }
  }
  // `older` must be a full commit id, because it is compared with the id that git prints. A branch
  // name would never be equal to it.
  const isAncestor = (older: string, newer: string) => read('merge-base', older, newer).trim() === older

  // The methods refer to this constant instead of `this`, so callers can take them out of the
  // object by destructuring, as some REST routes do.
  const repository = {
    id: nextId('R'),
    owner,
    name,
    viewer,
    parent,
    nameWithOwner: `${owner}/${name}`,
    formerName: undefined as string | undefined,
    url: `https://github.com/${owner}/${name}`,
    folder,
    git,
    read,
    resolve,
    isAncestor,
    nextId,
    pullRequests: [] as ForgePullRequest[],
    labels: [] as ForgeLabel[],
    workflows: [] as ForgeWorkflow[],
    runs: [] as ForgeRun[],
    /** The logins of members without write access. */
    readers: [] as string[],
    rules: {} as ForgeRules,
    methods: ['MERGE', 'SQUASH', 'REBASE'],
    get mainBranch(): string {
      return git('symbolic-ref', '--short', 'HEAD').trim()
    },
    /** The current names of renamed branches, keyed by their former names. */
    formerBranches: new Map<string, string>(),
    renameBranch(from: string, to: string): void {
      git('branch', '--move', from, to)
      repository.formerBranches.set(from, to)
      // Without this, `followPushes` would no longer find the target branch and would keep its old
      // commit.
      for (const one of repository.pullRequests) if (one.base === from) one.base = to
    },

    /** Adds a commit, like a push by a colleague. A new branch starts at the main branch. */
    commit(branch: string, message: string, files: Record<string, string>, author = 'Robin Baker'): string {
      // The length counts bytes, not characters: `é` is announced as 2. Otherwise git would read
      // the wrong amount and take the rest for commands.
      const data = (content: string) => `data ${Buffer.byteLength(content)}\n${content}\n`
      const parent = resolve(`refs/heads/${branch}`) ? branch : repository.mainBranch
      const changes = Object.entries(files).map(
        ([path, content]) => `M 100644 inline ${path}\n${data(content)}`,
      )
      const who = `committer ${author} <${author.split(' ')[0]!.toLowerCase()}@example.com> now`
      // `^0` lets a commit build on its own branch, which fast-import otherwise refuses. Files
      // that aren't listed keep the content they have in the parent.
      const input = `commit refs/heads/${branch}\n${who}\n${data(message)}from refs/heads/${parent}^0\n${changes.join('')}`
      const options = { cwd: folder, input, stdio: 'pipe' } as const
      execFileSync('git', ['fast-import', '--quiet', '--date-format=now'], options)
      return resolve(`refs/heads/${branch}`)!
    },

    /** Opens a pull request for an existing branch. */
    open(fields: NewPullRequest): ForgePullRequest {
      const { head, base = repository.mainBranch } = fields
      const headOid = resolve(`refs/heads/${head}`)
      const baseOid = resolve(`refs/heads/${base}`)
      if (!headOid || !baseOid) throw new Error(`${name} has no branch ${headOid ? base : head}.`)
      const now = new Date().toISOString()
      // `fields` comes last, so a test can override any default. The number is one above the
      // highest so far: after 3 and 7 comes 8, and the added 0 makes the first one 1.
      const pullRequest: ForgePullRequest = {
        id: nextId('PR'),
        number: Math.max(0, ...repository.pullRequests.map(({ number }) => number)) + 1,
        body: '',
        author: viewer,
        base,
        state: 'OPEN',
        isDraft: false,
        isCrossRepository: false,
        createdAt: now,
        updatedAt: now,
        labels: [],
        requested: [],
        reactions: [],
        comments: [],
        reviews: [],
        threads: [],
        events: [],
        viewed: new Map(),
        headOid,
        baseOid,
        ...fields,
      }
      repository.pullRequests.push(pullRequest)
      // Keeps the commits reachable under the pull request's number even if the branch is deleted.
      git('update-ref', `refs/pull/${pullRequest.number}/head`, headOid)
      return pullRequest
    },

    /** Updates open pull requests after pushes. Closed ones don't change. */
    followPushes(): void {
      const listed = git('for-each-ref', '--format=%(refname:lstrip=2) %(objectname)', 'refs/heads').split(
        '\n',
      )
      const heads = new Map(listed.map((line) => line.split(' ') as [string, string]))
      for (const pullRequest of repository.pullRequests) {
        if (pullRequest.state !== 'OPEN') continue
        // If the target branch is gone, its last known commit stays.
        pullRequest.baseOid = heads.get(pullRequest.base) ?? pullRequest.baseOid
        const pushed = heads.get(pullRequest.head)
        if (!pushed || pushed === pullRequest.headOid) continue
        // The old commit isn't part of the new history, so this was a force push. The event has to
        // be noted before `headOid` is overwritten, as it records both commits.
        if (!isAncestor(pullRequest.headOid, pushed)) {
          const commits = { beforeCommit: { oid: pullRequest.headOid }, afterCommit: { oid: pushed } }
          repository.note(pullRequest, 'HeadRefForcePushedEvent', commits)
        }
        pullRequest.headOid = pushed
        pullRequest.updatedAt = new Date().toISOString()
        git('update-ref', `refs/pull/${pullRequest.number}/head`, pushed)
      }
    },

    // `fields` can replace the defaults, such as the actor or the time of the event. `updatedAt`
    // is set to the current time regardless.
    note(pullRequest: ForgePullRequest, __typename: string, fields: object = {}): ForgeEvent {
      const createdAt = new Date().toISOString()
      const event: ForgeEvent = { __typename, id: nextId('E'), createdAt, actor: viewer, ...fields }
      pullRequest.events.push(event)
      pullRequest.updatedAt = createdAt
      return event
    },

    mergeBase: ({ baseOid, headOid }: ForgePullRequest) => read('merge-base', baseOid, headOid).trim(),

    changedFiles(pullRequest: ForgePullRequest) {
      const range = [repository.mergeBase(pullRequest), pullRequest.headOid]
      // Without renames, each entry is `added<tab>removed<tab>path`; a moved file counts as one
      // deleted and one added. `-z` keeps unusual paths unquoted. Binary files have `-` instead of
      // numbers, which becomes 0 below.
      const lines = read('diff', '--numstat', '--no-renames', '-z', ...range).split('\0')
      return lines.filter(Boolean).map((line) => {
        const [added, removed, path] = line.split('\t')
        return { path: path!, additions: Number(added) || 0, deletions: Number(removed) || 0 }
      })
    },

    /** Returns the tree after a merge, or undefined if there are conflicts. */
    mergedTree({ baseOid, headOid }: ForgePullRequest): string | undefined {
      try {
        // Git prints the tree's id on the first line and needs no working folder for this.
        // Conflicts make it exit with an error, which ends up in the `catch`.
        return read('merge-tree', '--write-tree', baseOid, headOid).split('\n')[0]
      } catch {
        return undefined
      }
    },

    /**
     * Adds a run of a workflow for the newest commit of a branch. It is finished, unless the outcome of a job
     * is null.
     */
    run(
      branch: string,
      workflow: string,
      jobs: Record<string, string | null>,
      fields: Partial<ForgeRun> = {},
    ) {
      // The first run is 9001 and its jobs are 900100, 900101 and so on, so up to 100 jobs fit
      // before the ids of the next run begin.
      const id = 9000 + repository.runs.length + 1
      const known = repository.workflows.find((one) => one.name === workflow)
      const { id: workflow_id } = known ?? repository.addWorkflow(workflow)
      const [now, before] = [new Date(), new Date(Date.now() - 90_000)].map((at) => at.toISOString()) as [
        string,
        string,
      ]
      const outcomes = Object.values(jobs)
      // An unfinished job outweighs a failed one: `{ build: 'failure', test: null }` gives null,
      // so the run is still in progress.
      const conclusion = outcomes.includes(null) ? null : outcomes.includes('failure') ? 'failure' : 'success'
      const html_url = `${repository.url}/actions/runs/${id}`
      const run: ForgeRun = {
        id,
        workflow_id,
        name: workflow,
        display_title: git('log', '-1', '--format=%s', `refs/heads/${branch}`).trim(),
        run_number: repository.runs.length + 1,
        run_attempt: 1,
        status: conclusion ? 'completed' : 'in_progress',
        conclusion,
        event: 'push',
        head_branch: branch,
        head_sha: resolve(`refs/heads/${branch}`)!,
        created_at: before,
        run_started_at: before,
        updated_at: now,
        html_url,
        jobs: Object.entries(jobs).map(([jobName, outcome], index) => ({
          id: id * 100 + index,
          name: jobName,
          status: outcome ? 'completed' : 'in_progress',
          conclusion: outcome,
          started_at: before,
          completed_at: outcome && now,
          html_url: `${html_url}/job/${id * 100 + index}`,
          steps: [
            { number: 1, name: 'Set up job', status: 'completed', conclusion: 'success' },
            {
              number: 2,
              name: `Run ${jobName}`,
              status: outcome ? 'completed' : 'in_progress',
              conclusion: outcome,
            },
          ],
        })),
        ...fields,
      }
      repository.runs.push(run)
      return run
    },

    // `Build & Test` gets the path `.github/workflows/build-test.yml`.
    addWorkflow(title: string, path = `.github/workflows/${title.toLowerCase().replace(/\W+/g, '-')}.yml`) {
      const workflow = { id: 100 + repository.workflows.length + 1, name: title, path, state: 'active' }
      repository.workflows.push(workflow)
      return workflow
    },
  }
  return repository
}
