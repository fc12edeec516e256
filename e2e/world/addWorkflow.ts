/*
 * Rebuilds the traces of a recorded workflow run in the home folder, then adds a thread whose
 * agent reports that same run. The run id from the manifest ties the two together: it names the
 * transcript folder and the copied manifest, and it appears in the tool response.
 */
import { cpSync, mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { SessionUpdate } from '@agentclientprotocol/sdk/unstable'
import { scripted, type ThreadName, type World } from './world.ts'

const RECORDING = fileURLToPath(new URL('../../host/agents/workflows/recording', import.meta.url))

/**
 * Adds a thread whose agent has run a workflow with three subagents, with the files that Claude writes about
 * it.
 */
export async function addWorkflow(world: World, title: string): Promise<ThreadName> {
  const { runId } = JSON.parse(readFileSync(join(RECORDING, 'manifest.json'), 'utf8')) as { runId: string }
  const session = join(world.home, '.claude', 'projects', '-bakery', 'c34fac7d-acdb-4586-880a-5749222a9463')
  const transcriptDir = join(session, 'subagents', 'workflows', runId)
  mkdirSync(transcriptDir, { recursive: true })
  for (const name of readdirSync(RECORDING).filter((each) => each.endsWith('.jsonl')))
    cpSync(join(RECORDING, name), join(transcriptDir, name))
  cpSync(join(RECORDING, 'manifest.json'), join(session, 'workflows', `${runId}.json`))
  const toolCallId = 'workflow'
  const script = readFileSync(join(RECORDING, 'script.js'), 'utf8')
  const toolResponse = { runId, transcriptDir, summary: 'Review the change' }
  // All three updates carry the same `toolCallId`, so they describe one call: its start with the
  // script, the response with the run id and transcript folder, and its completion. The response
  // has to name the folder that was filled above.
  const updates: SessionUpdate[] = [
    {
      sessionUpdate: 'tool_call',
      toolCallId,
      name: 'Workflow',
      title: 'Workflow',
      kind: 'other',
      rawInput: { script },
    },
    { sessionUpdate: 'tool_call_update', toolCallId, _meta: { claudeCode: { toolResponse } } },
    { sessionUpdate: 'tool_call_update', toolCallId, status: 'completed' },
  ]
  return world.addThread({
    title,
    prompt: scripted('Review the change', { updates }, { say: 'All is well.' }),
  })
}
