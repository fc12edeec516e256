/*
 * Copies recorded files into a temporary home that is laid out like Claude's records, then reads
 * them through the exported functions and the host's procedures. Before each test only the
 * workflow's script is in place. Each test adds the journal, transcripts or manifest that it
 * needs, so a file that is still absent is part of what it checks.
 */
import { cp, mkdir, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createHistories } from '../../history/histories.ts'
import { openStore } from '../../store/openStore.ts'
import { toLine } from '../../testing/readHistory.ts'
import { startTestHost } from '../../testing/startTestHost.ts'
import { readTranscript, transcriptEvents } from './agentTranscript.ts'
import { readWorkflowRun, transcriptPath } from './workflowRuns.ts'

/* A workflow run as Claude has recorded it, with three agents. The first one has run a command. */

const RUN = 'wf_a26b66c0-d7e'
const SESSION = 'e9258770-7070-46e6-a802-70170f25b228'
const AGENTS = { api: 'ab3134c6942905109', ui: 'afa4e70f6211bd678', verify: 'a3a720066e57f1fb3' }
/**
 * Passed as livesSince. The run only counts as running if this isn't later than the latest
 * progress in the transcripts.
 */
const BEGUN = Date.parse('2026-12-28T06:36:31Z')

let home: string
let manifest: string
let folder: string
beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'quorvane-workflow-'))
  // The folder names must match the patterns in workflowRuns.ts: one project folder below
  // `projects`, then a session id of 36 characters.
  const root = join(home, '.claude', 'projects', '-home-user-project', SESSION)
  manifest = join(root, 'workflows', `${RUN}.json`)
  folder = join(root, 'subagents', 'workflows', RUN)
  await put('script.js', join(root, 'workflows', 'scripts', `review-change-${RUN}.js`))
})
afterEach(() => rm(home, { recursive: true }))

async function put(name: string, path: string): Promise<void> {
  await mkdir(dirname(path), { recursive: true })
  await cp(fileURLToPath(new URL(`recording/${name}`, import.meta.url)), path)
}
const putAgent = (id: string) => put(`agent-${id}.jsonl`, join(folder, `agent-${id}.jsonl`))

it('reads a running workflow without a manifest, and marks it as cancelled if its session ended', async () => {
  const read = (livesSince: number | undefined) => readWorkflowRun(manifest, () => livesSince)
  // The journal is missing, which reads as an empty list, so no agent has begun.
  expect(await read(BEGUN)).toBeNull()
  await put('journal.jsonl', join(folder, 'journal.jsonl'))
  // Only this agent gets a transcript. The other two still appear with label and phase, because
  // those come from the journal, and the single tool call is this agent's.
  await putAgent(AGENTS.api)
  const run = await read(BEGUN)
  expect(run).toMatchObject({ status: 'running', totalToolCalls: 1, unphasedAgents: [] })
  expect(run?.phases.map(({ title, agents }) => [title, ...agents.map(({ label }) => label)])).toEqual([
    ['Review', 'review:api', 'review:ui'],
    ['Verify', 'verify'],
  ])
  expect(run?.phases[0]?.agents[0]).toMatchObject({
    state: 'done',
    tokens: 1020,
    lastToolName: 'Bash',
    promptPreview: 'Review api. cue-api',
    resultPreview: 'Done with api.',
  })
  for (const since of [undefined, Date.now()])
    expect(await read(since)).toMatchObject({ status: 'cancelled' })
})

it('reads a finished run from its manifest', async () => {
  await put('manifest.json', manifest)
  // The callback reports an ended session, yet the run is completed: if there is a manifest, its
  // status counts and the callback isn't asked.
  expect(await readWorkflowRun(manifest, () => undefined)).toMatchObject({
    runId: RUN,
    status: 'completed',
    agentCount: 3,
    totalTokens: 3060,
    phases: [
      { title: 'Review', agents: [{ agentId: AGENTS.api, state: 'done', durationMs: 12408 }, {}] },
      { title: 'Verify', agents: [{ agentId: AGENTS.verify }] },
    ],
  })
})

it("shows an agent's prompt and steps, with the same ids each time", async () => {
  await putAgent(AGENTS.api)
  const read = async () => transcriptEvents('t', await readTranscript(transcriptPath(folder, AGENTS.api)))
  const events = await read()
  const histories = createHistories(openStore(':memory:'))
  histories.apply('t', events)
  // The history is read from the newest item back, so it is reversed to compare it in reading
  // order.
  expect([...histories.items.backwards('t')].map(({ item }) => toLine(item)).reverse()).toEqual([
    'user: Review api. cue-api',
    'command success: sleep 12; echo from api > from api',
    'agent: Done with api.',
  ])
  // Items are numbered by first appearance, so reading the unchanged file again must give equal
  // ids.
  expect(await read()).toEqual(events)
})

it.each([
  ["a path outside Claude's folder", '/etc/workflows/passwd.json', 'a'],
  [
    'a path that leaves the folder',
    `/home/user/.claude/projects/p/${SESSION}/workflows/../../../x.json`,
    'a',
  ],
  ['an agent id that leaves the folder', '', '../../../../secret'],
])("refuses to read files that don't belong to a workflow: %s", async (_name, path, agentId) => {
  await expect(readWorkflowRun(path, () => undefined)).rejects.toThrow(/no workflow run/)
  // The id `a` is valid, so those cases fail on the folder `/etc`. The last case has a valid
  // folder and fails on its id.
  expect(() => transcriptPath(agentId === 'a' ? '/etc' : folder, agentId)).toThrow(/no workflow run/)
})

it("lets read-only clients read workflows only in Claude's own folder", async () => {
  await put('manifest.json', manifest)
  await putAgent(AGENTS.api)
  const host = await startTestHost()
  const viewer = await host.pair(['session:read'])
  const location = { kind: 'posix', path: home }
  const ask = (client = viewer) =>
    Promise.all([
      client.call('workflowGetRun', { manifestPath: manifest, location }),
      client.call('workflowAgentChat', {
        threadId: 't',
        transcriptDir: folder,
        agentId: AGENTS.api,
        agentFinished: true,
        location,
      }),
    ])
  // The temporary home isn't Claude's folder for the host yet, so the viewer would need another
  // scope. Once HOME points there, the same request gets the answer that the host's own client
  // got.
  await expect(ask()).rejects.toMatchObject({ code: 'scope_missing' })
  const told = await ask(host.client)
  vi.stubEnv('HOME', home)
  expect(await ask()).toEqual(told)
  await host.stop()
})
