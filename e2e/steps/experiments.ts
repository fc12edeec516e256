import { PRACTICE_AGENT_KIND } from '../../host/agents/practiceAgent.ts'
import type { App, AppOptions } from '../harness/withApp.ts'
import { installForge } from '../world/forge.ts'
import { installStandInAgent } from '../world/standInAgent.ts'
import { scripted, type World } from '../world/world.ts'
import { pick, withBakers } from './crews.ts'

const VERDICT = {
  winner: 2,
  rationale:
    'Solution 2 is the **most complete**.\n\nIt alone says in `tides.txt` what the others leave out.',
  assessments: [
    { solution: 1, rationale: 'Correct, but shorter than Solution 2.' },
    { solution: 2, rationale: 'Correct and complete.' },
    { solution: 3, rationale: 'Says more than was asked for.' },
  ],
}

/**
 * Adds a judge, which is an agent that compares the solutions of an experiment, and a fake GitHub that
 * accepts pull requests. The judge always chooses the second solution.
 */
export const withJudge = {
  settings: { titleGenProvider: 'disabled' },
  async prepare(place) {
    installStandInAgent(place, 'opencode', { models: { large: 'Large' }, says: JSON.stringify(VERDICT) })
    await installForge(place)
  },
  seed: (world) => world.client.call('refreshAgentStatuses', { wslDistros: [] }),
} satisfies AppOptions

/**
 * The task of each candidate: to write as many lines as its number, which it takes from the end of its
 * worktree's name. Like real agents, it also names its conversation.
 */
export const TASK = scripted(
  'Note the tides',
  { updates: [{ sessionUpdate: 'session_info_update', title: 'Note the tides' }] },
  { run: 'seq "${PWD##*-}" > tides.txt' },
  { say: 'Noted.' },
)

export const button = ({ page }: App, name: string | RegExp) =>
  page.getByRole('button', { name, exact: true })

/** Sets up an experiment in a draft in `tides`, with three candidates that act without asking. */
export async function composeExperiment(app: App): Promise<void> {
  const { page, press } = app
  await app.openDraft('tides')
  await pick(app, 'Model', /Quick/)
  await switchOn(app)
  // Every new experiment already has a first agent, to which these permissions also apply.
  await pick(app, 'Permissions', /Full access/)
  for (const effort of [/High/, /Low/]) {
    await pick(app, 'Effort', effort)
    await press(button(app, 'Add the chosen model as a candidate'))
  }
  await (await app.enterComposer()).fill(TASK)
  await page.getByText('3 candidates').waitFor()
}

async function switchOn(app: App): Promise<void> {
  await app.press(button(app, 'Add to the message'))
  await app.press(app.page.getByRole('menuitemcheckbox', { name: 'Experiment' }))
  await app.page.keyboard.press('Escape')
}

/** Starts an experiment, and waits until all of its agents have written their lines and stopped. */
export async function runExperiment(app: App): Promise<void> {
  await composeExperiment(app)
  // Cancelling an experiment by mistake must not remove the agents that were chosen for it.
  await app.press(button(app, 'Cancel experiment'))
  await switchOn(app)
  await app.page.getByText('3 candidates').waitFor()
  // A reload must keep the chosen agents, too. Without them, the task would go to a single agent.
  await app.reload()
  await app.press(button(app, 'Start experiment'))
  // Reload the page as soon as this button shows that the experiment's page is open. The agents are still
  // being started then, and the new page must finish that.
  await button(app, 'Discard experiment').waitFor()
  await app.reload()
  // Allow two minutes, because three agents in three worktrees are slow on a busy machine.
  for (const lines of [1, 2, 3]) await button(app, `+${lines} −0 1 file`).waitFor({ timeout: 120_000 })
  await button(app, 'Judge').and(app.page.locator(':enabled')).waitFor()
}

export async function judge(app: App): Promise<void> {
  await app.press(button(app, 'Judge'))
  await app.press(app.page.getByRole('dialog').getByRole('button', { name: 'Judge', exact: true }))
  await app.page.getByRole('dialog', { name: 'We have a winner' }).waitFor()
}

/**
 * Adds a finished experiment, which a crew of agents has won. The other agent's worktree could not be
 * removed.
 */
export const addDecidedExperiment = (world: World) =>
  addExperiment(world, { status: 'decided', winnerThreadId: 'candidate-0' })

/** Adds an experiment with two candidates: a crew, whose worktree was deleted, and a single agent. */
export async function addExperiment({ client, projects, addProject }: World, fields: object) {
  const { id: projectId } = await addProject(projects.tides.path)
  const now = new Date().toISOString()
  const threads = [withBakers, { model: 'steady' }].map((config, index) => ({
    threadId: `candidate-${index}`,
    projectId,
    title: config.model,
    agentKind: PRACTICE_AGENT_KIND,
    config,
    worktreeBranch: `quorvane/experiment-spring-tides-${index + 1}`,
  }))
  const candidates = threads.map(({ threadId, agentKind, config, worktreeBranch }, index) => ({
    threadId,
    agentKind,
    agentLabel: 'Practice agent',
    model: config.model,
    worktreeBranch,
    worktreeOwnerToken: threadId,
    worktreeState: index === 0 ? 'removed' : 'owned',
  }))
  const record = {
    id: 'spring',
    projectId,
    title: 'Warn of spring tides',
    prompt:
      'Warn the harbour master two days before a spring tide, and say how high the water will stand. '.repeat(
        8,
      ),
    baseBranch: 'main',
    baseCommit: projects.tides.git('rev-parse', 'HEAD').trim(),
    candidates,
    createdAt: now,
    updatedAt: now,
    ...fields,
  }
  return client.post('/api/experiments/spring/command', {
    kind: 'create',
    experimentId: 'spring',
    record,
    threads,
  })
}
