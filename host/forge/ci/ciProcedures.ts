/*
 * Turns client requests about workflows and their runs into REST calls to the forge, and the
 * answers into the client's records. Each procedure first resolves the project's forge and account
 * through `reach`, which adds helpers bound to that repository. Answers pass through a schema that
 * replaces nulls and drops unknown fields, then `runRecord` and `jobRecord` rename what is left.
 * Nothing is cached between requests, so each one sees the forge's current state.
 */
import * as z from 'zod'
import { parseJson } from '../../../renderer/contracts/helpers/parseJson.ts'
import type { ActionsJob, ActionsRun } from '../../../renderer/contracts/records/git/actionsRun.ts'
import type { ProjectLocation } from '../../../renderer/contracts/records/projects/location.ts'
import type { ForgeAccount } from '../../../renderer/contracts/records/projects/project.ts'
import type { HostContext } from '../../hostContext.ts'
import { HostError } from '../../http/hostError.ts'
import { procedure, type Procedure } from '../../http/procedure.ts'
import { forgeRefusal } from '../callForge.ts'
import { type ForgeReach, reachForge, refuse } from '../reachForge.ts'
import { readDefinition } from './readDefinition.ts'

const RUNS_SHOWN = 50

/** Procedures to list, start, cancel and delete workflow runs. */
export function createCiProcedures(host: HostContext): Procedure[] {
  type CiRequest = { projectLocation: ProjectLocation; ghAccount?: ForgeAccount | undefined }
  // The helpers from `restOf` are laid over the forge's own fields, so a procedure can take
  // `account` or the plain `rest` from the same object.
  async function reach({ projectLocation, ghAccount }: CiRequest) {
    const forge = await reachForge(host, { projectLocation, forgeAccount: ghAccount })
    return { ...forge, ...restOf(forge) }
  }
  // Builds the handler for a change to one run. `action` is appended as it stands and so needs its
  // leading slash: '/cancel' gives `actions/runs/7/cancel`, while the empty default addresses the
  // run itself, as deletion requires.
  const onRun = (method: 'POST' | 'DELETE', action = '') =>
    async function change(request: CiRequest & { runId: number }): Promise<void> {
      const { send } = await reach(request)
      await send(method, `actions/runs/${request.runId}${action}`)
    }

  return [
    procedure('ghListWorkflows', async (request) => {
      const { readAll, account } = await reach(request)
      const pages = await readAll('actions/workflows', WorkflowsSchema)
      const workflows = pages.flatMap((page) => page.workflows)
      return { workflows, account: { host: account.host, login: account.login } }
    }),
    procedure('ghListWorkflowRuns', async ({ workflowId, limit = RUNS_SHOWN, ...request }) => {
      const { read } = await reach(request)
      // With workflow 5 the path becomes `actions/workflows/5/runs`, and without one
      // `actions/runs`, which covers the whole repository.
      const of = workflowId === undefined ? '' : `workflows/${workflowId}/`
      // A limit of 150 gives pages of 100 and ceil(150 / 100) = 2 of them, and the 200 runs read
      // are cut to 150 at the end. The default of 50 needs a single page of 50. Limits above 1000
      // yield at most 1000 runs, because of `MAX_PAGES`. As the page count is known beforehand,
      // the pages can be read at the same time.
      const size = Math.min(limit, PAGE_SIZE)
      const pageCount = Math.min(MAX_PAGES, Math.ceil(limit / size))
      const pages = await Promise.all(
        Array.from({ length: pageCount }, (_, page) =>
          read(`actions/${of}runs?per_page=${size}&page=${page + 1}`, RunsSchema),
        ),
      )
      // If a workflow run starts while the pages are read, all others move down by one, and the last run of a
      // page appears again on the next. The map removes such duplicates.
      const runs = new Map(pages.flatMap((page) => page.workflow_runs).map((run) => [run.id, run]))
      // Cut only after duplicates are gone, or a repeated run would take the place of a different
      // one. The map keeps the order in which ids first appeared, so the forge's order survives.
      return { runs: [...runs.values()].slice(0, limit).map((run) => runRecord(run)) }
    }),
    procedure('ghGetWorkflowRun', async ({ runId, ...request }) => {
      const { read, readAll } = await reach(request)
      // The jobs have an endpoint of their own with pages, so they are read beside the run. If
      // either read fails, the whole request fails.
      const [run, pages] = await Promise.all([
        read(`actions/runs/${runId}`, RunSchema),
        readAll(`actions/runs/${runId}/jobs`, JobsSchema),
      ])
      const jobs = pages.flatMap((page) => page.jobs)
      return { run: runRecord(run, jobs.map(jobRecord)) }
    }),
    procedure('ghGetWorkflowDefinition', async ({ workflowId, ref, ...request }) => {
      const { read, readText } = await reach(request)
      // The empty path addresses the repository itself, whose default branch is needed even when
      // the client names a ref, because the answer contains both.
      const [{ path }, { default_branch: defaultBranch }] = await Promise.all([
        read(`actions/workflows/${workflowId}`, WorkflowSchema),
        read('', RepositorySchema),
      ])
      const shownRef = ref ?? defaultBranch
      // Encodes each segment by itself, so that the slashes between folders remain separators.
      const file = path.split('/').map(encodeURIComponent).join('/')
      const source = await readText(`contents/${file}?ref=${encodeURIComponent(shownRef)}`)
      // A missing file is only an error if the client has named a branch. Workflows that the forge itself has
      // created never have a file.
      if (source === undefined && ref !== undefined)
        refuse('forge_workflow_missing', 'This branch does not have the workflow. Choose another branch.')
      // A file that is missing on the default branch is read as an empty one, which gives a
      // definition without triggers or inputs.
      return { definition: { workflowId, ref: shownRef, defaultBranch, ...readDefinition(source ?? '') } }
    }),
    procedure('ghDispatchWorkflow', async ({ workflowId, ref, inputs, ...request }) => {
      const { read, rest } = await reach(request)
      // Read the repository's current name, because the remote may still have its former one, and `gh`
      // follows no redirects for requests with a body.
      const { full_name: repository, default_branch: usual } = await read('', RepositorySchema)
      // Built in full and sent with the plain `rest`, because the bound helpers would put the
      // remote's name, possibly the former one, in front.
      const path = `repos/${repository}/actions/workflows/${workflowId}/dispatches`
      await rest(path, { method: 'POST', body: { ref: ref ?? usual, inputs } })
    }),
    procedure('ghRerunWorkflowRun', ({ failedOnly, ...request }) =>
      onRun('POST', failedOnly ? '/rerun-failed-jobs' : '/rerun')(request),
    ),
    procedure('ghCancelWorkflowRun', onRun('POST', '/cancel')),
    procedure('ghDeleteWorkflowRun', onRun('DELETE')),
  ]
}

/** The forge's maximum page size. */
const PAGE_SIZE = 100
/**
 * Enough pages for large workflow runs: one matrix can have 256 jobs, and a run can have several matrices.
 */
const MAX_PAGES = 10

/**
 * Binds the forge's `rest` to one repository, so that callers pass paths relative to it. `read`
 * and `readAll` check JSON against a schema, `readText` returns a file's text, and `send` ignores
 * the answer's content.
 */
function restOf({ repository, rest }: ForgeReach) {
  // Adds the slash only if there is a path: '' becomes `repos/team/shop`, and 'actions/workflows'
  // becomes `repos/team/shop/actions/workflows`.
  const place = (path: string) => `repos/${repository}${path && `/${path}`}`
  async function read<Data>(path: string, schema: z.ZodType<Data>): Promise<Data> {
    const answer = schema.safeParse(parseJson(await rest(place(path))))
    // An answer of an unexpected shape is reported as a refusal by the forge, so callers never see
    // schema errors.
    if (!answer.success) throw forgeRefusal('unreadable')
    return answer.data
  }
  return {
    read,
    // Reads one page after another, because only the first page tells the total. With 230 jobs,
    // two pages cover 200, so a third is read, and 300 ends the loop. The first page is read even
    // if the total is 0, which makes `pages[0]` certain to exist. Entries beyond `MAX_PAGES`
    // pages, that is 1000, are left out without an error.
    async readAll<Page extends { total_count: number }>(path: string, schema: z.ZodType<Page>) {
      const pages: Page[] = []
      do pages.push(await read(`${path}?per_page=${PAGE_SIZE}&page=${pages.length + 1}`, schema))
      while (pages.length < MAX_PAGES && pages.length * PAGE_SIZE < pages[0]!.total_count)
      return pages
    },
    /** Returns undefined if the file doesn't exist. */
    async readText(path: string): Promise<string | undefined> {
      try {
        // The `await` matters: without it a rejected request would leave this function without
        // passing the `catch`. The accept header asks for the file's raw content instead of a JSON
        // description of it.
        return await rest(place(path), { accept: 'application/vnd.github.raw' })
      } catch (error) {
        // Only a 404 means that the file is absent. Other failures, such as a refused login, must
        // still reach the client.
        if (error instanceof HostError && error.code === 'forge_http_404') return undefined
        throw error
      }
    },
    send: (method: 'POST' | 'DELETE', path: string) => rest(place(path), { method }),
  }
}

/* The forge returns null for whatever hasn't happened yet, such as the outcome of a running job. */

const word = z
  .string()
  .nullish()
  .transform((text) => text ?? '')
/**
 * Unlike `word`, which turns null into an empty string, this leaves the value undefined, so a
 * missing time or link can't be mistaken for a real one.
 */
const time = z
  .string()
  .nullish()
  .transform((text) => text ?? undefined)
const outcome = { status: word, conclusion: word }

const RepositorySchema = z.object({ full_name: z.string(), default_branch: z.string() })
const WorkflowSchema = z.object({ id: z.int(), name: z.string(), path: z.string(), state: z.string() })
const WorkflowsSchema = z.object({ total_count: z.int(), workflows: z.array(WorkflowSchema) })

/**
 * The ids, the run number and the workflow id are required, so a single run without them makes its
 * whole page unreadable. Fields that aren't named here are dropped.
 */
const RunSchema = z.object({
  id: z.int(),
  run_number: z.int(),
  run_attempt: z.int().nullish(),
  display_title: word,
  name: word,
  workflow_id: z.int(),
  ...outcome,
  event: word,
  head_branch: word,
  head_sha: word,
  created_at: time,
  run_started_at: time,
  updated_at: time,
  html_url: time,
})
const RunsSchema = z.object({ workflow_runs: z.array(RunSchema) })

const StepSchema = z.object({ number: z.int(), name: z.string(), ...outcome })
/**
 * `jobRecord` passes on the fields it doesn't rename, so a field added here also reaches the
 * client, under the forge's name for it.
 */
const JobSchema = z.object({
  id: z.int(),
  name: z.string(),
  ...outcome,
  started_at: time,
  completed_at: time,
  html_url: time,
  steps: z
    .array(StepSchema)
    .nullish()
    .transform((steps) => steps ?? []),
})
const JobsSchema = z.object({ total_count: z.int(), jobs: z.array(JobSchema) })

/**
 * Lists of runs leave `jobs` out and get an empty array, so an empty array doesn't prove that a
 * run has no jobs. An absent attempt counts as the first.
 */
function runRecord(run: z.infer<typeof RunSchema>, jobs: ActionsJob[] = []): ActionsRun {
  return {
    id: run.id,
    number: run.run_number,
    attempt: run.run_attempt ?? 1,
    title: run.display_title,
    name: run.name,
    workflowName: run.name,
    workflowId: run.workflow_id,
    status: run.status,
    conclusion: run.conclusion,
    event: run.event,
    headBranch: run.head_branch,
    headSha: run.head_sha,
    startedAt: run.run_started_at,
    createdAt: run.created_at,
    updatedAt: run.updated_at,
    url: run.html_url,
    jobs,
  }
}

/**
 * Takes out the three fields whose names differ and passes the rest on unchanged, steps included.
 */
const jobRecord = ({
  started_at,
  completed_at,
  html_url,
  ...job
}: z.infer<typeof JobSchema>): ActionsJob => ({
  ...job,
  startedAt: started_at,
  completedAt: completed_at,
  url: html_url,
})
