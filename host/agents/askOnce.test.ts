import { tmpdir } from 'node:os'
import { expect, it, vi } from 'vitest'
import { testFolder } from '../git/testRepository.ts'
import { script } from '../testing/driveThread.ts'
import { type SessionListener, startAgentSession } from './agentSession.ts'
import { askOnce } from './askOnce.ts'
import { lendProgram } from './lentPrograms.ts'
import type { ScriptStep } from './practice/script.ts'
import { practiceAgent } from './practiceAgent.ts'
import { ownPlace } from '../trust/trustedPlace.ts'

const host = { appVersion: '0', dataDir: testFolder().path }

it.each<[ScriptStep, string, number?]>([
  [{ fail: 'The model is on holiday.' }, 'The model is on holiday.'],
  [{ crash: 3 }, 'Practice agent ended unexpectedly (exit code 3).'],
  [{ silence: true }, 'The agent did not answer in time.', 500],
])(
  'a one-off task fails with the reason if the agent does this instead of answering: %j',
  async (step, message, limitMs) => {
    const errand = {
      definition: { ...practiceAgent(), withoutTools: {} },
      config: { model: 'quick' },
      prompt: script(step),
      host,
      signal: new AbortController().signal,
      ...(limitMs && { limitMs }),
    }
    await expect(askOnce(errand)).rejects.toMatchObject({ name: 'HostError', message })
  },
)

it("runs a one-off task in a thread's process once the thread's turn has ended", async () => {
  const definition = {
    ...practiceAgent(),
    env: { PLACE: 'beside' },
    withoutTools: { env: { PLACE: 'alone' }, besideThread: { holdsUpTurns: true as const } },
  }
  const onUpdate = vi.fn<SessionListener['onUpdate']>()
  const listener = { onUpdate, onOptionsChanged() {} } as Partial<SessionListener> as SessionListener
  const thread = startAgentSession({
    definition,
    cwd: ownPlace(tmpdir()),
    mcpServers: [],
    appVersion: '0',
    listener,
  })
  lendProgram(definition, thread)
  const ask = (more: object, ...steps: ScriptStep[]) =>
    askOnce({
      definition: { ...definition, ...more },
      config: { model: 'quick' },
      prompt: script(...steps, { variables: ['PLACE'] }),
      host,
      signal: new AbortController().signal,
      yields: true,
    })
  const session = await thread
  const turn = session.prompt([{ type: 'text', text: script({ wait: 300 }, { say: 'Mine' }) }])
  expect(await ask({})).toContain('beside')
  expect(JSON.stringify(onUpdate.mock.calls)).toMatch(/Mine/)
  // A task for another account can't share the thread's process.
  expect(await ask({ secretEnv: { KEY: 'other' } })).toContain('alone')
  await turn
  expect(JSON.stringify(onUpdate.mock.calls)).not.toMatch(/beside|alone/)
  const late = ask({}, { wait: 1000 })
  await new Promise((resolve) => setTimeout(resolve, 500))
  await session.close()
  expect(await late).toContain('alone')
})

it('replaces an emoji that was cut in half when the prompt was shortened', async () => {
  const prompt = `${'Diff 🥐'.slice(0, -1)}\n${script({ echo: true })}`
  const errand = { definition: { ...practiceAgent(), withoutTools: {} }, config: { model: 'quick' }, prompt }
  const answer = await askOnce({ ...errand, host, signal: new AbortController().signal })
  expect(answer).toContain('Diff \uFFFD\n')
})
