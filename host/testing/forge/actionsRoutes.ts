/*
 * Answers REST requests about the contents, workflows and workflow runs of a simulated repository.
 * Each route pairs a method and an anchored path pattern with a function that takes the pattern's
 * captures from `parts` and works on the repository it is given. Routes for a single run go
 * through onRun, which looks the run up first; rerunning and cancelling then change that record in
 * place. Lists are cut into pages by paged, while their total_count covers the whole list.
 */
import { parse } from 'yaml'
import type { ForgeRun } from './records.ts'
import type { ForgeRepository } from './repository.ts'
import type { RestAnswer, RestRequest, RestRoute } from './restRoutes.ts'

const notFound: RestAnswer = { status: 404, body: { message: 'Not Found' } }
const refused = (message: string): RestAnswer => ({ status: 422, body: { message } })

/** Ends all unfinished jobs of a run. */
export function finishRun(run: ForgeRun, conclusion: string): void {
  const ended = { status: 'completed', conclusion }
  const now = new Date().toISOString()
  Object.assign(run, ended, { updated_at: now })
  // Jobs and steps that are already completed keep their own conclusion, so cancelling a run
  // leaves an earlier success or failure in it.
  for (const job of run.jobs.filter(({ status }) => status !== 'completed')) {
    Object.assign(job, ended, { completed_at: now })
    for (const step of job.steps.filter(({ status }) => status !== 'completed')) Object.assign(step, ended)
  }
}

/**
 * Puts a run back in progress as a new attempt. Jobs that isStarted rejects keep their outcome and
 * times, while all steps of the chosen jobs go back to queued.
 */
function start(run: ForgeRun, isStarted: (job: ForgeRun['jobs'][number]) => boolean): void {
  const now = new Date().toISOString()
  const going = { status: 'in_progress', conclusion: null }
  Object.assign(run, going, { run_attempt: run.run_attempt + 1, updated_at: now })
  for (const job of run.jobs.filter(isStarted)) {
    Object.assign(job, going, { started_at: now, completed_at: null })
    for (const step of job.steps) Object.assign(step, { status: 'queued', conclusion: null })
  }
}

/**
 * Builds a route for one run. Because the pattern ends right after `action`, an empty action
 * matches only the run itself, and `/rerun` does not match `/rerun-failed-jobs`. An unknown id
 * gives a 404 before `answer` is called.
 */
const onRun = (
  method: RestRoute['method'],
  action: string,
  answer: (run: ForgeRun, request: RestRequest, repository: ForgeRepository) => RestAnswer,
): RestRoute => ({
  method,
  path: new RegExp(`^actions/runs/(\\d+)${action}$`),
  answer(repository, request) {
    const run = repository.runs.find((one) => one.id === Number(request.parts[0]))
    return run ? answer(run, request, repository) : notFound
  },
})

/**
 * Refuses a run that has not completed. Otherwise it answers at once and leaves the change to a
 * timer, which does not keep the process alive.
 */
const rerun = (action: string, isStarted: (job: ForgeRun['jobs'][number]) => boolean) =>
  onRun('POST', `/${action}`, (run) => {
    if (run.status !== 'completed') {
      const message = 'The workflow run containing this job is already running'
      return { status: 403, body: { message } }
    }
    // After a request to run it again, the real forge still reports the run's old outcome for a moment, so
    // delay the start.
    setTimeout(() => start(run, isStarted), 1000).unref()
    return { status: 201, body: {} }
  })

/**
 * Pages count from 1 and hold 30 entries by default: `page=2&per_page=10` gives the start 10 and
 * the entries 10 to 19. A page past the end is empty.
 */
function paged<One>(all: readonly One[], query: URLSearchParams): One[] {
  const size = Number(query.get('per_page') ?? 30)
  const start = (Number(query.get('page') ?? 1) - 1) * size
  return all.slice(start, start + size)
}

/** Returns workflow runs as the forge lists them: newest first, and without their jobs. */
const listed = (runs: readonly ForgeRun[], query: URLSearchParams) => ({
  total_count: runs.length,
  workflow_runs: paged(runs.toReversed(), query).map(({ jobs: _jobs, ...run }) => run),
})

/** The REST API for workflows and their runs. The workflow files are read from the git repository. */
export const actionsRoutes: RestRoute[] = [
  {
    method: 'GET',
    path: /^$/,
    answer: ({ nameWithOwner, mainBranch }) => ({
      body: { full_name: nameWithOwner, default_branch: mainBranch },
    }),
  },
  {
    method: 'GET',
    path: /^contents\/(.+)$/,
    answer(repository, { parts: [path], query }) {
      // git fails for an unknown ref as well as for an unknown path, and both become a 404.
      try {
        return { body: repository.git('show', `${query.get('ref') ?? repository.mainBranch}:${path}`) }
      } catch {
        return notFound
      }
    },
  },
  {
    method: 'GET',
    path: /^actions\/workflows$/,
    answer: ({ workflows }, { query }) => ({
      body: { total_count: workflows.length, workflows: paged(workflows, query) },
    }),
  },
  {
    method: 'GET',
    path: /^actions\/workflows\/(\d+)$/,
    answer({ workflows }, { parts: [id] }) {
      const workflow = workflows.find((one) => one.id === Number(id))
      return workflow ? { body: workflow } : notFound
    },
  },
  {
    method: 'GET',
    path: /^actions\/runs$/,
    answer: ({ runs }, { query }) => ({ body: listed(runs, query) }),
  },
  {
    method: 'GET',
    path: /^actions\/workflows\/(\d+)\/runs$/,
    answer: ({ runs }, { parts: [id], query }) => ({
      body: listed(
        runs.filter(({ workflow_id }) => workflow_id === Number(id)),
        query,
      ),
    }),
  },
  {
    method: 'POST',
    path: /^actions\/workflows\/(\d+)\/dispatches$/,
    answer(repository, { parts: [id], body }) {
      const { ref, inputs = {} } = body as { ref: string; inputs?: Record<string, string> }
      const workflow = repository.workflows.find((one) => one.id === Number(id))
      if (!workflow) return notFound
      if (!repository.resolve(`refs/heads/${ref}`)) return refused(`No ref found for: ${ref}`)
      const file = parse(repository.git('show', `${ref}:${workflow.path}`)) as {
        on: { workflow_dispatch?: { inputs?: object } | null }
      }
      // A bare `workflow_dispatch:` key parses to null and counts as a trigger without inputs, so
      // only undefined means that the trigger is missing.
      if (file.on.workflow_dispatch === undefined)
        return refused("Workflow does not have 'workflow_dispatch' trigger")
      const known = Object.keys(file.on.workflow_dispatch?.inputs ?? {})
      const unexpected = Object.keys(inputs).filter((name) => !known.includes(name))
      if (unexpected.length > 0) return refused(`Unexpected inputs provided: ${JSON.stringify(unexpected)}`)
      // The inputs `{ env: 'prod', dry: 'true' }` give the title `prod, true`. Without inputs the
      // title is empty, and display_title is left out of the fields.
      const title = Object.values(inputs).join(', ')
      const created_at = new Date().toISOString()
      const fields = { event: 'workflow_dispatch', created_at, ...(title && { display_title: title }) }
      repository.run(ref, workflow.name, { start: null }, fields)
      return {}
    },
  },
  onRun('GET', '', ({ jobs: _jobs, ...run }) => ({ body: run })),
  onRun('GET', '/jobs', ({ jobs }, { query }) => ({
    body: { total_count: jobs.length, jobs: paged(jobs, query) },
  })),
  rerun('rerun', () => true),
  rerun('rerun-failed-jobs', ({ conclusion }) => conclusion !== 'success'),
  onRun('POST', '/cancel', (run) => {
    if (run.status === 'completed')
      return { status: 409, body: { message: 'Cannot cancel a workflow run that is completed.' } }
    finishRun(run, 'cancelled')
    return { status: 202, body: {} }
  }),
  onRun('DELETE', '', (run, _request, repository) => {
    // onRun has just found the run in this array, so indexOf cannot return -1, with which splice
    // would remove the last run instead.
    repository.runs.splice(repository.runs.indexOf(run), 1)
    return {}
  }),
]
