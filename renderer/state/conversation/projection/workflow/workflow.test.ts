/*
 * Checks what is read from a workflow call: the planned agents from the script's text, the run
 * from its result or fields, and the manifest path derived from the run's folder. The folder cases
 * matter most, since a folder that doesn't fit the run must yield neither a path nor any tool
 * info.
 */
import { expect, it } from 'vitest'
import { workflowRunPaths } from './workflowRunPaths.ts'
import { workflowRunView } from './workflowRunView.ts'
import { workflowToolInfo } from './workflowToolInfo.ts'

/**
 * The bracket in "[closely]" must not end the list early. `UNKNOWN` is never declared, so its
 * pipeline adds no agents.
 */
const script = `
export const meta = {
  description: 'Review the change',
  phases: [{ title: 'Review', detail: 'Each part' }, { title: 'Verify' }],
}
const PARTS = [
  { key: 'api', title: 'The API', prompt: 'Look [closely]' },
  { key: 'ui', model: 'small' },
]
const findings = await pipeline(PARTS, (part) =>
  agent(\`Review \${part.key}\`, { label: \`review:\${part.key}\`, phase: 'Review', model: 'large' }))
await pipeline(UNKNOWN, (part) => agent('x', { label: part.title }))
`

it('reads the plan of a workflow from its script', () => {
  // This summary takes precedence over the description in the script.
  const run = 'Run ID: wf_1\nTranscript dir: /p/subagents/workflows/wf_1\nSummary: All is well'
  expect(workflowRunView({ name: 'Workflow', args: { script }, result: run })).toEqual({
    description: 'All is well',
    phases: [{ title: 'Review', detail: 'Each part' }, { title: 'Verify' }],
    plannedAgents: [
      { label: 'review:api', phaseTitle: 'Review', model: 'large' },
      { label: 'review:ui', phaseTitle: 'Review', model: 'large' },
    ],
    liveAgents: [],
    runId: 'wf_1',
    transcriptDir: '/p/subagents/workflows/wf_1',
    manifestPath: '/p/workflows/wf_1.json',
  })
  // Without a pipeline there are no planned agents, so the live ones are used. "Verify a" gets its
  // phase because it starts with that phase's title.
  const running = {
    name: 'Workflow',
    args: { script: `phase('Verify')` },
    workflow: { liveDescriptions: ['Verify a'] },
  }
  expect(workflowRunView(running)).toMatchObject({
    liveAgents: [{ label: 'Verify a', phaseTitle: 'Verify' }],
  })
})

it('finds the manifest of a workflow run in a Windows folder', () => {
  // The trailing backslash is removed, and the manifest path keeps the folder's separator.
  const workflow = { runId: 'wf_1', transcriptDir: 'C:\\p\\subagents\\workflows\\wf_1\\' }
  expect(workflowRunPaths(workflow)?.manifestPath).toBe('C:\\p\\workflows\\wf_1.json')
  expect(workflowToolInfo({ name: 'Workflow', workflow })).toBeDefined()
})

it.each([
  ['wf_1', '/p/workflows/wf_1'],
  ['wf_1', '/p/subagents/workflows/wf_2'],
  ['wf_1', '/subagents/workflows/wf_1'],
  ['..', '/p/subagents/workflows/..'],
  ['a/b', '/p/subagents/workflows/a/b'],
])('ignores the workflow run %s with the invalid folder %s', (runId, transcriptDir) => {
  expect(workflowRunPaths({ runId, transcriptDir })?.manifestPath).toBeUndefined()
  expect(workflowToolInfo({ name: 'Workflow', workflow: { runId, transcriptDir } })).toBeUndefined()
})
