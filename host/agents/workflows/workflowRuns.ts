/*
 * Builds a WorkflowRun from one of two sources. readWorkflowRun takes the session and run ids from
 * the manifest's path. If the manifest exists, runOfManifest translates it; otherwise runOfFolder
 * combines the journal, the agents' transcripts and the phases declared in the saved script. Both
 * pass the recorded values through texts and numbers, which drop fields of the wrong type, and
 * group the agents with inPhases. Calls share the `ended` cache of finished agents.
 */
import { readdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { readForeignText } from '../../files/readForeignFile.ts'
import { isRecord, type Fields } from '../../../renderer/contracts/helpers/isRecord.ts'
import { workflowPhases } from '../../../renderer/contracts/helpers/workflowPhases.ts'
import type {
  WorkflowRun,
  WorkflowRunAgent,
} from '../../../renderer/contracts/records/threads/workflowRun.ts'
import { HostError } from '../../http/hostError.ts'
import { readJsonLines, readTranscript, taskOf, type TranscriptLine } from './agentTranscript.ts'

/*
 * Reads the records of Claude's workflows. While a workflow runs, there is a folder with a journal and a
 * transcript of each agent. At its end, Claude writes a manifest with everything.
 */

const MANIFEST = /[/\\]projects[/\\][^/\\]+[/\\]([0-9a-f-]{36})[/\\]workflows[/\\]([\w-]+)\.json$/
/**
 * Checks only the shape of the path. The last name can't contain dots, so `..` after `workflows`
 * doesn't match.
 */
const FOLDER = /[/\\]projects[/\\][^/\\]+[/\\][0-9a-f-]{36}[/\\]subagents[/\\]workflows[/\\][\w-]+[/\\]?$/
const PREVIEW_LENGTH = 2000

/**
 * Returns a workflow run from Claude's records, or null if none of its agents has begun yet. `livesSince`
 * returns when the session that started the run became active, or undefined if that session has ended.
 */
export async function readWorkflowRun(
  manifestPath: string,
  livesSince: (sessionId: string) => number | undefined,
): Promise<WorkflowRun | null> {
  // A path like `/projects/p/<session id>/workflows/wf_1.json` gives the run id `wf_1`. Without a
  // match both ids are undefined, and the call is rejected before any file is read.
  const [, sessionId, runId] = MANIFEST.exec(manifestPath) ?? []
  if (!sessionId || !runId) throw notARun()
  const manifest = await readText(manifestPath)
  if (manifest !== undefined) return runOfManifest(runId, JSON.parse(manifest))
  return runOfFolder(manifestPath, runId, livesSince(sessionId))
}

export function transcriptPath(transcriptDir: string, agentId: string): string {
  // The id becomes part of a file name, so separators and dots are refused; join would otherwise
  // resolve `../` and leave the folder.
  if (!FOLDER.test(transcriptDir) || !/^[\w-]+$/.test(agentId)) throw notARun()
  return join(transcriptDir, `agent-${agentId}.jsonl`)
}

const notARun = () => new HostError(400, 'not_a_workflow_run', 'There is no workflow run at this path.')

async function readText(file: string): Promise<string | undefined> {
  return readForeignText(file).catch((error: NodeJS.ErrnoException) => {
    // Only a missing file counts as "not written yet". Other errors must reach the caller, or an
    // unreadable manifest would look like a run without one.
    if (error.code === 'ENOENT') return undefined
    throw error
  })
}

function runOfManifest(runId: string, manifest: unknown): WorkflowRun {
  const told = isRecord(manifest) ? manifest : {}
  const progress = records(told.workflowProgress)
  const status = ENDS[String(told.status)] ?? 'failed'
  const agents = progress.flatMap((entry): WorkflowRunAgent[] => {
    if (entry.type !== 'workflow_agent') return []
    const agentId = textOf(entry.agentId) ?? `agent-${String(entry.index)}`
    // An agent whose state isn't in ENDS, such as `running`, can't continue once the manifest is
    // written, so it counts as cancelled. An unknown status of the run itself counts as failed.
    const state = ENDS[String(entry.state)] ?? 'cancelled'
    return [
      {
        agentId,
        label: textOf(entry.label) ?? agentId,
        state: state === 'completed' ? 'done' : state,
        ...texts(entry, 'phaseTitle', 'model', 'lastToolName', 'promptPreview', 'resultPreview'),
        ...numbers(entry, 'tokens', 'toolCalls', 'queuedAt', 'startedAt', 'lastProgressAt', 'durationMs'),
      },
    ]
  })
  const entered = progress.filter(({ type }) => type === 'workflow_phase')
  // Declared phases come first, to keep the script's order. Titles that occur in both lists are
  // merged by inPhases.
  const titles = [...records(told.phases), ...entered].flatMap(({ title }) => textOf(title) ?? [])
  return {
    runId,
    status,
    ...(textOf(told.summary) && { description: textOf(told.summary) }),
    agentCount: agents.length,
    ...numbers(told, 'totalTokens', 'totalToolCalls', 'startTime', 'durationMs'),
    ...inPhases(titles, agents),
  }
}

const ENDS: Record<string, 'completed' | 'failed' | 'cancelled'> = {
  completed: 'completed',
  done: 'completed',
  failed: 'failed',
  error: 'failed',
  killed: 'cancelled',
  stopped: 'cancelled',
  cancelled: 'cancelled',
  skipped: 'cancelled',
}

/** Returns null if no agent has begun yet. */
async function runOfFolder(
  manifestPath: string,
  runId: string,
  livesSince: number | undefined,
): Promise<WorkflowRun | null> {
  const workflows = dirname(manifestPath)
  const folder = join(dirname(workflows), 'subagents', 'workflows', runId)
  const journal = await readJsonLines(join(folder, 'journal.jsonl'))
  if (journal.length === 0) return null
  // If an agent has several results, the last one in the journal wins.
  const results = new Map(
    journal.filter(({ type }) => type === 'result').map((entry) => [entry.agentId, entry]),
  )
  const begun = journal.filter(({ type, agentId }) => type === 'started' && /^[\w-]+$/.test(String(agentId)))
  const agents = await Promise.all(
    begun.map(async (entry) => {
      const agentId = String(entry.agentId)
      const file = join(folder, `agent-${agentId}.jsonl`)
      const result = results.get(agentId)
      // Agents without a result are read again on each call, since their transcripts may still
      // grow.
      const known = result && ended.get(file)
      if (known) return known
      const agent = describeAgent(agentId, entry, result, await readTranscript(file))
      if (result) remember(file, agent)
      return agent
    }),
  )
  // If no transcript has a line yet, this is Infinity. The run then counts as live whenever its
  // session is, and `startTime` is left out of the answer.
  const startTime = Math.min(...agents.flatMap(({ startedAt }) => startedAt ?? []))
  const last = Math.max(0, ...agents.flatMap(({ lastProgressAt }) => lastProgressAt ?? []))
  // A workflow run ends with its session, but Claude doesn't record that. Resuming the session doesn't
  // continue the run. So the run is only live if its session became active before the run's latest progress,
  // and hasn't ended since.
  const isLive = livesSince !== undefined && livesSince <= Math.max(last, startTime)
  // Agents with a result stay done. The others ended with the session.
  const stopped = agents.map((agent) => (agent.state === 'done' ? agent : { ...agent, state: 'cancelled' }))
  return {
    runId,
    status: isLive ? 'running' : 'cancelled',
    agentCount: agents.length,
    totalTokens: agents.reduce((sum, { tokens = 0 }) => sum + tokens, 0),
    totalToolCalls: agents.reduce((sum, { toolCalls = 0 }) => sum + toolCalls, 0),
    ...(Number.isFinite(startTime) && { startTime }),
    ...inPhases(await declaredPhases(workflows, runId), isLive ? agents : stopped),
  }
}

/**
 * Caches the agents that have finished, keyed by transcript file. Clients ask every few seconds, and there
 * may be hundreds of long transcripts.
 */
const ended = new Map<string, WorkflowRunAgent>()
const MOST_REMEMBERED = 2000

function remember(file: string, agent: WorkflowRunAgent): void {
  // Clearing everything bounds the memory without tracking use. The only cost is that finished
  // transcripts are read once more.
  if (ended.size >= MOST_REMEMBERED) ended.clear()
  ended.set(file, agent)
}

function describeAgent(
  agentId: string,
  { label, phase }: Fields,
  result: Fields | undefined,
  transcript: readonly TranscriptLine[],
): WorkflowRunAgent {
  const calls = transcript.flatMap(({ content }) => content.filter(({ type }) => type === 'tool_use'))
  const startedAt = transcript[0]?.at
  const lastProgressAt = transcript.at(-1)?.at
  // Takes the tokens of the last answer, not a sum: answers with 900 and then 1020 tokens give
  // 1020.
  const answer = transcript.findLast(({ model }) => model)
  return {
    agentId,
    label: textOf(label) ?? agentId,
    state: result ? 'done' : 'running',
    toolCalls: calls.length,
    ...texts({
      phaseTitle: phase,
      model: answer?.model,
      lastToolName: calls.at(-1)?.name,
      promptPreview: taskOf(transcript)?.slice(0, PREVIEW_LENGTH),
      resultPreview: textOf(result?.result)?.slice(0, PREVIEW_LENGTH),
    }),
    ...numbers({
      tokens: answer?.contextTokens,
      startedAt,
      lastProgressAt,
      durationMs: result && startedAt && lastProgressAt ? lastProgressAt - startedAt : undefined,
    }),
  }
}

async function declaredPhases(workflows: string, runId: string): Promise<string[]> {
  const folder = join(workflows, 'scripts')
  const names = await readdir(folder).catch(() => [])
  // The script's name ends with the run id, as in `review-change-wf_1.js` for `wf_1`. Without a
  // folder or script no phases are declared, and only those that agents name are shown.
  const script = names.find((name) => basename(name, '.js').endsWith(runId))
  return workflowPhases((script && (await readText(join(folder, script)))) || '').map(({ title }) => title)
}

function inPhases(
  declared: readonly string[],
  agents: readonly WorkflowRunAgent[],
): Pick<WorkflowRun, 'phases' | 'unphasedAgents'> {
  // A Set keeps the order of insertion. If Review and Verify are declared and an agent names
  // Extra, the result is Review, Verify, Extra. Declared phases without agents stay, with an empty
  // list.
  const titles = new Set([...declared, ...agents.flatMap(({ phaseTitle }) => phaseTitle ?? [])])
  return {
    phases: [...titles].map((title) => ({
      title,
      agents: agents.filter((agent) => agent.phaseTitle === title),
    })),
    unphasedAgents: agents.filter(({ phaseTitle }) => !phaseTitle),
  }
}

const records = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : [])
/**
 * Treats an empty string as missing, so that fallbacks with `??` apply to it too.
 */
const textOf = (value: unknown) => (typeof value === 'string' && value ? value : undefined)

function texts<Name extends string>(fields: { [name in Name]?: unknown }, ...names: Name[]) {
  return pick(fields, names, (value): value is string => textOf(value) !== undefined)
}

function numbers<Name extends string>(fields: { [name in Name]?: unknown }, ...names: Name[]) {
  // Keeps 0, but drops NaN, which Date.parse gives for an unreadable timestamp.
  return pick(fields, names, (value): value is number => typeof value === 'number' && Number.isFinite(value))
}

/** Returns the fields whose values have the wanted type. Without names, looks at all fields. */
function pick<Name extends string, Value>(
  fields: { [name in Name]?: unknown },
  names: readonly Name[],
  isWanted: (value: unknown) => value is Value,
): Partial<Record<Name, Value>> {
  const wanted = names.length > 0 ? names : (Object.keys(fields) as Name[])
  return Object.fromEntries(
    wanted.flatMap((name) => (isWanted(fields[name]) ? [[name, fields[name]]] : [])),
  ) as Partial<Record<Name, Value>>
}
