/*
 * Renders `WorkflowRunView` in a browser against a fake host that answers the reads of the run and
 * of an agent's chat. The first test follows an agent from running to done and then changes the
 * phase. The second covers a run that the host no longer has.
 */
import { afterEach, expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../../theme/theme.css'
import type { WorkflowRun } from '../../../contracts/records/threads/workflowRun.ts'
import { refused, startFakeHost, stopFakeHosts } from '../../../threads/actions/testActions.ts'
import type { WorkflowView } from '../../../state/conversation/projection/workflow/workflowRunView.ts'
import { WorkflowRunView } from './WorkflowRunView.tsx'

afterEach(stopFakeHosts)

/**
 * The planned order matters, because agents are matched with it by index. 'Sweep' names a phase
 * that isn't in `phases`, so its agent ends up outside the tabs.
 */
const workflow: WorkflowView = {
  phases: [{ title: 'Mix' }, { title: 'Bake' }],
  plannedAgents: [
    { label: 'Mix: rye', phaseTitle: 'Mix' },
    { label: 'Bake: rye', phaseTitle: 'Bake' },
    { label: 'Mix: spelt', phaseTitle: 'Mix' },
    { label: 'Sweep', phaseTitle: 'Unknown' },
  ],
  liveAgents: [],
  transcriptDir: '/runs/workflows/wf_1',
  manifestPath: '/runs/workflows/wf_1.json',
}
/**
 * Empty `phases` force the match by index. Labels equal to the `agentId` are replaced by planned
 * ones, while agent c keeps 'Its own name' and takes only the phase 'Mix' from the third plan
 * entry.
 */
const run: WorkflowRun = {
  runId: 'wf_1',
  status: 'running',
  agentCount: 4,
  totalTokens: 12_300,
  phases: [],
  unphasedAgents: [
    { agentId: 'a', label: 'a', state: 'running', tokens: 900, lastToolName: 'Read' },
    { agentId: 'b', label: 'b', state: 'failed', promptPreview: 'Heat the oven' },
    { agentId: 'c', label: 'Its own name', state: 'done', durationMs: 65_000 },
    { agentId: 'd', label: 'd', state: 'running' },
  ],
}
const button = (name: string) => page.getByRole('button', { name })

it("groups a workflow's agents by planned phase, and updates the conversation that is open", async () => {
  // The handler reads this variable at each call, so assigning it changes what the next read
  // returns.
  let current = run
  const host = startFakeHost({
    workflowGetRun: () => ({ run: current }),
    workflowAgentChat: ({ threadId, agentId, agentFinished }) => {
      if (agentId !== 'a') return refused()
      const payload = { content: [{ kind: 'text', text: agentFinished ? 'Kneaded' : 'Kneading' }] }
      return {
        events: [
          {
            type: 'item.started',
            threadId,
            itemId: `said-${agentFinished}`,
            itemType: 'user_message',
            payload,
          },
        ],
      }
    },
  })
  await render(
    <WorkflowRunView
      itemId="call"
      workflow={workflow}
      projectLocation={{ kind: 'posix', path: '/bakery' }}
    />,
  )
  // Two of the four agents, b and c, have ended.
  await expect.element(page.getByText('2/4 agents · 12.3K tok')).toBeVisible()
  await expect.element(page.getByRole('list', { name: 'Agents' })).toHaveTextContent(/^rye.*Its own name/)
  await expect.element(button('Sweep')).toBeVisible()

  await button('rye').click()
  await expect.element(page.getByText('Kneading')).toBeVisible()
  // Nothing is clicked after this, so the view has to read the run again by itself.
  current = { ...run, unphasedAgents: run.unphasedAgents.map((agent) => ({ ...agent, state: 'done' })) }
  await expect.element(page.getByText('Kneaded')).toBeVisible()
  expect(page.getByText('Kneading').query()).toBeNull()
  expect(host.called('workflowAgentChat').at(-1)).toMatchObject({ agentId: 'a', agentFinished: true })

  // Changing the tab also drops the selected agent.
  await page.getByRole('tab', { name: 'Bake' }).click()
  await expect.element(page.getByText('Kneaded')).not.toBeInTheDocument()
  // This 'rye' is agent b, planned as 'Bake: rye'. The host refuses its chat, so its
  // `promptPreview` is what can be shown.
  await button('rye').click()
  await expect.element(page.getByText('Heat the oven')).toBeVisible()
})

it('says that the records of a workflow run are gone, instead of loading forever', async () => {
  // With a null run the merge still returns both planned phases, but without agents, so the hint
  // takes the place of the list.
  startFakeHost({ workflowGetRun: () => ({ run: null }) })
  const unplanned = { ...workflow, plannedAgents: [] }
  await render(
    <WorkflowRunView
      itemId="old"
      workflow={unplanned}
      projectLocation={{ kind: 'posix', path: '/bakery' }}
    />,
  )
  await expect.element(page.getByText(/their records are gone/)).toBeVisible()
})
