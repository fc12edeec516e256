import { PRACTICE_AGENT_KIND } from '../../host/agents/practiceAgent.ts'
import type { Stops } from '../harness/walkStop.ts'
import { withBakers } from '../steps/crews.ts'
import { button, composeExperiment, judge, runExperiment, withJudge } from '../steps/experiments.ts'
import { hoverUntil } from '../steps/hoverUntil.ts'
import type { World } from '../world/world.ts'

/** A crew has won, and the other candidate's worktree could not be removed. */
async function addDecidedExperiment({ client, projects, addProject }: World) {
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
    status: 'decided',
    winnerThreadId: 'candidate-0',
    candidates,
    createdAt: now,
    updatedAt: now,
  }
  return client.post('/api/experiments/spring/command', {
    kind: 'create',
    experimentId: 'spring',
    record,
    threads,
  })
}

export const stops: Stops = {
  draft: { on: ['desktop'], reach: composeExperiment },
  verdict: {
    on: ['desktop'],
    ...withJudge,
    async reach(app) {
      await runExperiment(app)
      await judge(app)
    },
  },
  decided: {
    on: ['desktop'],
    seed: addDecidedExperiment,
    async reach(app) {
      await hoverUntil(button(app, 'Warn of spring tides'), button(app, 'Open experiment'))
      await app.press(button(app, 'Open experiment'))
      await button(app, 'Use Bakers for new threads').waitFor()
      await app.press(button(app, 'Save as a crew'))
      await app.page.getByRole('textbox', { name: 'Crew name' }).waitFor()
    },
  },
}
