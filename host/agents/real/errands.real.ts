/*
 * Asks each agent in `WRITERS` for a title while the fake model tries to run a `touch` command,
 * and checks that no tool was offered and no file appeared.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { it } from 'vitest'
import { WRITERS } from './realAgents.ts'
import { startRealAgent } from './startRealAgent.ts'

it.concurrent.for(WRITERS)(
  '$kind has no tools in a one-off task',
  async (agent, { expect, onTestFinished }) => {
    const { client, model, project, status, stop } = await startRealAgent(agent)
    onTestFinished(stop)
    const file = join(project, 'unseen')
    const answer = await client.call('generateTitle', {
      agentKind: agent.kind,
      projectLocation: { kind: 'posix', path: project },
      selection: { model: (await status()).capabilities.models[0]!.id },
      prompt: model.cue('errand', agent.run(`touch ${file}`)),
    })
    expect(answer).toEqual({ title: 'Done with errand' })
    // The fake model calls its tool even when none was offered, so the offer and the effect are
    // checked separately.
    expect(model.requests('errand').flatMap(({ tools }) => tools)).toEqual([])
    expect(existsSync(file)).toBe(false)
  },
)
