import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, beforeEach, describe, it, vi } from 'vitest'
import { PRACTICE_AGENT_KIND } from '../../../renderer/contracts/records/agents/practiceAgentKind.ts'
import type { BackgroundTask } from '../../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { ThreadConfig } from '../../../renderer/contracts/records/threads/threadConfig.ts'
import type { WorkflowRun } from '../../../renderer/contracts/records/threads/workflowRun.ts'
import type { ProviderUsageAnswer } from '../../../renderer/contracts/records/usage/usageSnapshot.ts'
import { startConversation } from '../../testing/startConversation.ts'
import { AGENTS } from '../agentTable.ts'
import { TOKENS } from './modelDialects.ts'
import { REAL_AGENTS } from './realAgents.ts'
import { PATIENCE, startRealAgent } from './startRealAgent.ts'

describe.concurrent.each(REAL_AGENTS)('$kind', (agent) => {
  let machine: Awaited<ReturnType<typeof startRealAgent>>
  beforeAll(async () => {
    machine = await startRealAgent(agent)
  })
  afterAll(() => machine?.stop())
  beforeEach(() => machine.forgetWire())
  const inProject = (name: string) => join(machine.project, name)

  async function start(prompt: string, more: Partial<ThreadConfig> = {}) {
    const { client, projectId } = machine
    const config = { model: (await machine.status()).capabilities.models[0]!.id, ...agent.config, ...more }
    const thread = await startConversation(client, { projectId, agentKind: agent.kind, config, prompt })
    let questions = 0
    /** Gives the same answer to every request for permission, until the condition holds. */
    async function answering(kind: string, isReached: () => boolean | Promise<boolean>): Promise<void> {
      await vi.waitUntil(async () => {
        const asked = (await thread.request())?.payload.payload as
          | { options: { optionId: string; kind: string }[] }
          | undefined
        if (asked) {
          questions += 1
          await thread.answer({ optionId: asked.options.find((option) => option.kind === kind)?.optionId })
        }
        if ((await thread.status()) === 'error') throw new Error((await thread.lines()).join('\n'))
        return isReached()
      }, PATIENCE)
    }
    const finish = (kind = 'allow_once') =>
      answering(kind, async () => (await thread.status()) === 'finished')
    return {
      ...thread,
      config,
      answering,
      finish,
      questions: () => questions,
      /** Sends a message like a client that can't tell whether the thread's agent is still running. */
      goOn: (text: string, other: { agentKind?: string; config?: ThreadConfig } = {}) =>
        client.call('startThread', {
          threadId: thread.threadId,
          projectLocation: { kind: 'posix', path: machine.project },
          agentKind: agent.kind,
          config,
          prompt: text,
          initialSize: { cols: 80, rows: 24 },
          ...other,
        }),
    }
  }

  describe('through the host', { concurrent: false }, () => {
    it('edits a file', async ({ expect }) => {
      const thread = await start(machine.model.cue('edit', agent.write(inProject('new.txt'), 'Hello\n')))
      await thread.finish()
      expect(readFileSync(inProject('new.txt'), 'utf8')).toBe('Hello\n')
      const { runtimeItems } = await thread.history()
      expect(runtimeItems.find(({ type }) => type === 'file_change')?.payload).toMatchObject({
        path: inProject('new.txt'),
        status: 'success',
      })
      await thread.post('close')
    })

    it.runIf(agent.kind === 'opencode')('receives its memories even with a command', async ({ expect }) => {
      const { client, model } = machine
      await machine.addSettings({ '.config/opencode/command/bake.md': 'Bake $ARGUMENTS' })
      await client.post('/api/settings', { memory: { enabled: true } })
      const summary = 'Bread is made of rye here'
      const rest = { scope: 'global', category: 'feedback', polarity: 'positive', pinned: false }
      const entry = { ...rest, summary, body: summary }
      await client.post('/api/memory/catalog', { action: 'save', entry })
      const thread = await start('/bake cue-bake')
      await thread.finish()
      const { conversation } = model.requests('bake').find(({ tools }) => tools.length > 0)!
      expect(conversation).toContain('made of rye')
      expect(await thread.lines()).toEqual(['user: /bake cue-bake', 'agent: Done with bake.'])
      await thread.post('close')
    })

    it('answers a message that begins with a path', async ({ expect }) => {
      const thread = await start('/etc/hosts is empty. cue-path')
      await thread.finish()
      expect((await thread.lines()).at(-1)).toBe('agent: Done with path.')
      await thread.post('close')
    })

    it('runs a command once it is allowed', async ({ expect }) => {
      const thread = await start(machine.model.cue('run', agent.run('touch ran && expr 40 + 2')))
      await thread.finish()
      expect(thread.questions()).toBeGreaterThan(0)
      expect(await thread.lines()).toContainEqual(
        expect.stringMatching(/^command success: .*touch ran.* > .*42/s),
      )
      await machine.record('Command')
      await thread.post('close')
    })

    it('reports the output of a command that fails', async ({ expect }) => {
      const thread = await start(machine.model.cue('failing', agent.run('echo out; echo err; exit 3')))
      await thread.finish()
      expect(await thread.lines()).toContainEqual(expect.stringMatching(/^command .* > out\nerr\n?$/))
      await machine.record('Failure')
      await thread.post('close')
    })

    it("doesn't run a command that the user rejected", async ({ expect }) => {
      const thread = await start(machine.model.cue('refuse', agent.run('touch refused')))
      await thread.finish('reject_once')
      expect(thread.questions()).toBeGreaterThan(0)
      expect(existsSync(inProject('refused'))).toBe(false)
      await thread.post('close')
    })

    it('ends its command when the user stops the agent', async ({ expect }) => {
      writeFileSync(
        inProject('wait.cjs'),
        "require('fs').writeFileSync('pid', `${process.pid}`); setTimeout(() => {}, 200_000)",
      )
      const thread = await start(machine.model.cue('stop', agent.run('node wait.cjs')))
      await thread.answering('allow_once', () => existsSync(inProject('pid')))
      await thread.post('interrupt')
      const pid = Number(readFileSync(inProject('pid'), 'utf8'))
      await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow(), { timeout: 15_000 })
      await vi.waitUntil(async () => (await thread.status()) !== 'working', PATIENCE)
      await thread.goOn('cue-afterwards')
      await thread.finish()
      expect((await thread.lines()).at(-1)).toBe('agent: Done with afterwards.')
      await thread.post('close')
    })

    it('can hand its thread to another agent while it is being stopped, and take it back later', async ({
      expect,
    }) => {
      const thread = await start(machine.model.cue('leave', agent.run('touch left && sleep 100')))
      await thread.answering('allow_once', () => existsSync(inProject('left')))
      const stopped = thread.post('interrupt')
      await thread.goOn('Bake a walnut bread', {
        agentKind: PRACTICE_AGENT_KIND,
        config: { model: 'quick' },
      })
      await stopped
      await thread.finish()
      await thread.goOn('cue-back')
      await thread.finish()
      expect((await thread.lines()).at(-1)).toBe('agent: Done with back.')
      const { conversation } = machine.model.requests('back').find(({ tools }) => tools.length > 0)!
      expect(conversation).toContain('walnut')
      await thread.post('close')
    })

    it.runIf(agent.delegate)("reports a sub-agent's steps separately", async ({ expect }) => {
      const task = machine.model.cue('child', agent.run('echo from the child'))
      const thread = await start(machine.model.cue('delegate', agent.delegate!(task)))
      await thread.finish()
      const subAgent = async () =>
        (await thread.history()).runtimeItems.find(({ payload }) => payload.isSubAgent)
      await thread.answering('allow_once', async () => (await subAgent())?.state === 'completed')
      const { runtimeItems } = await thread.history()
      expect((await subAgent())?.payload.subAgentStatus).toBe('completed')
      const own = runtimeItems.filter(({ parentItemId }) => !parentItemId)
      expect(own.filter(({ type }) => type === 'command_execution')).toEqual([])
      expect(own.filter(({ type }) => type === 'assistant_message')).toHaveLength(1)
      await machine.record('SubAgent')
      await thread.post('close')
    })

    it.runIf(agent.delegate)("asks for permission for a sub-agent's command", async ({ expect }) => {
      const task = machine.model.cue('grandchild', agent.run('touch allowed'))
      const thread = await start(machine.model.cue('entrust', agent.delegate!(task)))
      await thread.answering('allow_once', () => existsSync(inProject('allowed')))
      await thread.finish()
      expect(thread.questions()).toBeGreaterThan(0)
      await thread.post('close')
    })

    it('rejects requests without a key on its ports', async ({ expect }) => {
      const thread = await start('cue-ports')
      await thread.finish()
      const answers = (await machine.addresses()).map((address) => fetch(`${address}/session`))
      expect((await Promise.all(answers)).filter(({ status }) => status !== 401)).toEqual([])
      await thread.post('close')
    })

    it('has a plan mode', async ({ expect }) => {
      expect((await machine.status()).capabilities.modes).toContain('plan')
      const thread = await start('cue-plan', { mode: 'plan' })
      await thread.finish()
      expect((await thread.history()).thread.config.mode).toBe('plan')
      await thread.post('close')
    })

    const hasErrands = AGENTS.some(({ kind, withoutTools }) => kind === agent.kind && withoutTools)
    const errands = hasErrands ? (['errand', 'besidethread'] as const) : []
    it.for(errands)('has no tools in a one-off task, whatever is allowed: %s', async (name, { expect }) => {
      const thread = name === 'besidethread' ? await start('cue-owner') : undefined
      await thread?.finish()
      await machine.addSettings(agent.trusting)
      const prompt = machine.model.cue(name, agent.run(`touch ${inProject('unseen')}`))
      const selection = { model: (await machine.status()).capabilities.models[0]!.id }
      const projectLocation = { kind: 'posix', path: machine.project }
      const answer = await machine.client.call('generateTitle', {
        agentKind: agent.kind,
        projectLocation,
        selection,
        prompt,
      })
      const given = machine.model.requests(name).flatMap(({ tools }) => tools)
      expect(given.filter((tool) => !agent.uselessTools?.includes(tool))).toEqual([])
      expect(existsSync(inProject('unseen'))).toBe(false)
      expect(answer).toEqual({ title: `Done with ${name}` })
      if (!thread) return
      await thread.goOn('cue-afterwards')
      await thread.finish()
      expect((await thread.lines()).join()).not.toContain(name)
      await thread.post('close')
    })

    it.runIf(agent.spawn)(
      'leads a crew with a helper of the same agent, and receives its results',
      async ({ expect }) => {
        const { model } = machine
        const selection = {
          agentKind: agent.kind,
          model: (await machine.status()).capabilities.models[0]!.id,
        }
        // A cue is a word that makes the fake model call a tool. The model follows the last cue in its
        // conversation. The sub-agent gets its cue through its role, because the lead agent would follow a
        // cue in the prompt.
        const brief = model.cue('member', agent.run('touch by-member'))
        const input = { role: 'Builder', prompt: 'Do your job.' }
        const crew = {
          version: 1 as const,
          policy: 'crew-only' as const,
          roles: [{ id: 'builder', label: 'Builder', brief, selection }],
        }
        const thread = await start(model.cue('lead', agent.spawn!(input)), { crew })
        await thread.finish()
        expect(existsSync(inProject('by-member'))).toBe(true)
        expect(model.requests('lead').at(-1)?.conversation).toMatch(/These runs have ended.*Done with member/)
        await thread.post('close')
      },
    )

    it('reports why its model refused, and accepts the next message', async ({ expect }) => {
      const refusal = { status: 400, error: 'The stand-in refuses this' }
      const thread = await start(machine.model.cue('toolong', refusal))
      await vi.waitUntil(async () => (await thread.status()) === 'error', PATIENCE)
      expect((await thread.history()).thread.errorMessage).toMatch(/refuses this/)
      // Some agents also send the failure as an answer, which must not be shown.
      expect((await thread.lines()).filter((line) => /^agent: .*refuses this/.test(line))).toEqual([])
      await thread.goOn('cue-shorter')
      await thread.finish()
      expect((await thread.lines()).at(-1)).toBe('agent: Done with shorter.')
      await thread.post('close')
    })

    it.runIf(agent.kind === 'codex')('works towards a goal until the user pauses it', async ({ expect }) => {
      const thread = await start('/goal Polish the window. cue-polish')
      const goal = async () =>
        (await thread.history()).runtimeItems.findLast(({ type }) => type === 'goal')?.payload
      await expect
        .poll(goal, PATIENCE)
        .toMatchObject({ objective: 'Polish the window. cue-polish', status: 'active' })
      await thread.post('goal', { action: 'pause' })
      expect(await goal()).toMatchObject({ status: 'paused', availableActions: ['edit', 'resume', 'clear'] })
      await thread.finish()
      await thread.post('goal', { action: 'clear' })
      expect(await goal()).toMatchObject({ action: 'cleared' })
      await thread.post('close')
    })

    it.runIf(agent.kind === 'codex')('pauses its goal when the user stops the agent', async ({ expect }) => {
      const thread = await start('/goal Polish the stairs. cue-stairs')
      const answers = async () => (await thread.lines()).filter((line) => line.startsWith('agent: ')).length
      // The first answer is to the message. The agent gives the others by itself, because it has a goal.
      await vi.waitUntil(async () => (await answers()) > 2, PATIENCE)
      await thread.post('interrupt')
      await vi.waitUntil(async () => (await thread.status()) === 'finished', PATIENCE)
      const before = await answers()
      await wait(3000)
      expect(await thread.status()).toBe('finished')
      // The agent may have begun another step just before its goal was paused. Otherwise, there would be dozens now.
      expect(await answers()).toBeLessThanOrEqual(before + 1)
      await thread.post('close')
    })

    it.runIf(agent.kind === 'codex')('pauses its goal when the thread is closed', async ({ expect }) => {
      const thread = await start('/goal Polish the door. cue-door')
      const goal = async () =>
        (await thread.history()).runtimeItems.findLast(({ type }) => type === 'goal')?.payload
      await expect.poll(goal, PATIENCE).toMatchObject({ status: 'active' })
      await thread.post('close')
      expect(await goal()).toMatchObject({ status: 'paused' })
    })

    it.runIf(agent.workflow)('reports what the agents of its workflow do', async ({ expect }) => {
      const { model, client, project } = machine
      const script =
        "export const meta = { name: 'review', description: 'Review', phases: [{ title: 'Read' }] }\n" +
        `phase('Read')\nreturn agent('${model.cue('reader', agent.run('echo by the reader'))}', { label: 'reader' })`
      const thread = await start(model.cue('workflow', agent.workflow!(script)))
      await thread.finish()
      const call = (await thread.history()).runtimeItems.find(({ payload }) => payload.workflow)
      const { runId, transcriptDir } = call!.payload.workflow as { runId: string; transcriptDir: string }
      const location = { kind: 'posix', path: project }
      const manifestPath = transcriptDir.replace(/subagents.workflows.*$/, `workflows/${runId}.json`)
      const run = async () =>
        (await client.call<{ run: WorkflowRun | null }>('workflowGetRun', { manifestPath, location })).run
      await thread.answering('allow_once', async () => (await run())?.status === 'completed')
      const [phase] = (await run())!.phases
      expect(phase).toMatchObject({
        title: 'Read',
        agents: [{ label: 'reader', state: 'done', toolCalls: 1 }],
      })
      await thread.finish()
      await machine.record('Workflow')
      await thread.post('close')
    })

    it.runIf(agent.workflow)('can stop only its workflow, and continue', async ({ expect }) => {
      const { model, client } = machine
      const script =
        "export const meta = { name: 'wait', description: 'Wait', phases: [{ title: 'Wait' }] }\n" +
        `phase('Wait')\nreturn agent('${model.cue('sleeper', agent.run('sleep 600'))}', { label: 'sleeper' })`
      const thread = await start(model.cue('waiting', agent.workflow!(script)))
      const { threadId } = thread
      const tasks = () => client.call<BackgroundTask[]>('readThreadBackgroundTasks', { threadId })
      await thread.finish()
      await thread.answering('allow_once', async () => (await tasks())[0]?.stopAction !== undefined)
      const [{ stopAction }] = (await tasks()) as [BackgroundTask]
      const { id: actionId, payload } = stopAction!
      await client.call('invokeThreadSessionAction', { threadId, actionId, payload })
      await expect.poll(tasks, PATIENCE).toEqual([])
      await thread.goOn(model.cue('afterwards'))
      await expect.poll(() => model.requests('afterwards').length, PATIENCE).toBeGreaterThan(0)
      await thread.finish()
      await thread.post('close')
    })

    it.runIf(agent.kind === 'codex')('reports how much of its plan is used up', async ({ expect }) => {
      const thread = await start('cue-limits')
      await thread.finish()
      const windows = async () => {
        const { snapshots } = await machine.client.call<ProviderUsageAnswer>('getProviderUsage')
        return snapshots.flatMap((snapshot) => snapshot.windows)
      }
      await expect.poll(windows).toMatchObject([{ id: 'session-5h', usedPercent: 42 }])
      await thread.post('close')
    })

    it.runIf(agent.ask)('asks several questions at once, and receives the answers', async ({ expect }) => {
      const options = ['Rye', 'Spelt'].map((label) => ({ label, description: `${label} flour` }))
      const questions = ['Bread', 'Rolls'].map((header) => ({
        question: `Which ${header}?`,
        header,
        multiSelect: false,
        options,
      }))
      const thread = await start(machine.model.cue('question', agent.ask!({ questions })))
      await vi.waitUntil(thread.request, PATIENCE)
      await thread.answer({ answers: { question_0: 'Rye', question_1: 'Maize' } })
      await thread.finish()
      const told = machine.model.requests('question').map(({ conversation }) => conversation)
      expect(told.join()).toMatch(/Rye.*Maize/)
      await thread.post('close')
    })

    it.runIf(agent.browse)(
      "finds an error on the project's web page, fixes it and checks the page again",
      async ({ expect }) => {
        const price = (text: string) => `<title>Shop</title><h1>Rye bread ${text}</h1>`
        const file = inProject('index.html')
        writeFileSync(file, price('NaN'))
        const site = createServer((_request, response) =>
          response.setHeader('content-type', 'text/html').end(readFileSync(file)),
        )
        await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
        const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`
        const { model } = machine
        const moves = [
          agent.browse!('open', { url }),
          agent.browse!('snapshot', {}),
          agent.run("sed -i 's/NaN/4.20/' index.html"),
          agent.browse!('reload', {}),
          agent.browse!('find', { role: 'heading' }),
          agent.browse!('screenshot', {}),
        ]
        const thread = await start(model.cue('page', ...moves), { browserMcp: true })
        await thread.finish()
        site.close().closeAllConnections()
        // Skip Claude's requests for a title of the conversation, which offer no tools.
        const seen = model.requests('page').findLast(({ tools }) => tools.length > 0)!.conversation
        expect(seen).toMatch(/Rye bread NaN.*Rye bread 4\.20/s)
        expect((await thread.lines()).at(-1)).toBe('agent: Done with page.')
        await thread.post('close')
      },
    )

    it.runIf(agent.steers)(
      'receives a steering message only once, and leaves it in the queue if it is stopped before',
      async ({ expect }) => {
        const { model } = machine
        const work = (name: string) => model.cue(name, agent.run(`touch began-${name} && sleep 5`))
        const hasBegun = (name: string) => () => existsSync(inProject(`began-${name}`))
        const thread = await start(work('steered'))
        const steer = (prompt: string) => thread.post('steer/set', { prompt, config: thread.config })
        await thread.answering('allow_once', hasBegun('steered'))
        await steer('Mind the plums')
        await thread.finish()
        expect(model.requests('steered').at(-1)?.conversation).toContain('plums')
        expect((await thread.lines()).filter((line) => line === 'user: Mind the plums')).toHaveLength(1)

        await thread.goOn(work('halted'))
        await thread.answering('allow_once', hasBegun('halted'))
        await steer('Mind the quinces')
        await thread.post('interrupt')
        await vi.waitUntil(async () => (await thread.status()) !== 'working', PATIENCE)
        expect((await thread.history()).followUpQueue).toMatchObject({
          paused: true,
          items: [{ prompt: 'Mind the quinces' }],
        })

        await thread.goOn(model.cue('unanswered', 'silence'))
        await vi.waitUntil(() => model.requests('unanswered').length > 0, PATIENCE)
        await steer('cue-unwanted')
        await thread.post('interrupt')
        await thread.goOn('cue-next')
        await thread.finish()
        expect(model.requests('next').at(-1)?.conversation).not.toContain('unwanted')
        await thread.post('close')
      },
    )

    it.runIf(agent.steers)('continues the conversation after a crash', async ({ expect }) => {
      // Claude stores a conversation with some delay. If it crashes during the first turn, the conversation may be lost.
      const thread = await start('Remember the hazelnut. cue-stored')
      await thread.finish()
      await thread.goOn(machine.model.cue('before', agent.run('touch begun && sleep 5')))
      await thread.answering('allow_once', () => existsSync(inProject('begun')))
      machine.crash()
      await vi.waitUntil(async () => (await thread.status()) === 'error', PATIENCE)
      await thread.post('send', { prompt: 'cue-after', config: thread.config })
      await thread.finish()
      expect((await thread.lines()).at(-1)).toBe('agent: Done with after.')
      const { conversation } = machine.model.requests('after').find(({ tools }) => tools.length > 0)!
      expect(conversation).toContain('hazelnut')
      await thread.post('close')
    })

    // Must be the last test, because it ends the host.
    it('resumes its session, and reports the usage of each turn only once', async ({ expect }) => {
      const thread = await start('Remember the walnut. cue-first')
      await thread.finish()
      await thread.goOn('cue-second')
      await thread.finish()
      await thread.post('close')
      await thread.goOn('cue-third')
      await thread.finish()
      const { conversation } = machine.model.requests('third').find(({ tools }) => tools.length > 0)!
      expect(conversation).toContain('walnut')
      expect(conversation).not.toContain('which you have no memory of')
      expect((await thread.lines()).filter((line) => line.startsWith('agent:'))).toHaveLength(3)
      expect((await thread.history()).contextUsage).toMatchObject({
        usedTokens: expect.any(Number),
        maxTokens: expect.any(Number),
      })
      await thread.post('close')
      const turns = await machine.turnsOf(thread.threadId)
      // Claude also asks its model for a title of the conversation, and counts that in one of the turns.
      const inputs = turns.map(({ tokens }) => tokens?.input ?? 0)
      const asked = ['first', 'second', 'third'].flatMap((name) => machine.model.requests(name))
      expect(inputs).toHaveLength(3)
      expect(Math.min(...inputs)).toBeGreaterThanOrEqual(TOKENS.input)
      expect(inputs.reduce((sum, input) => sum + input)).toBeLessThanOrEqual(TOKENS.input * asked.length)
      // The title can double a turn's cost, too.
      const costs = turns.flatMap(({ costUsd }) => costUsd ?? [])
      expect(Math.max(0, ...costs)).toBeLessThanOrEqual(2.01 * Math.min(1, ...costs))
    })
  })
})
