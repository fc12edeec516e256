/*
 * Runs the real client against a host opened by openRecoveryWorld, with a proxy between them that
 * can lose answers or drop the connection. Both tests share that one world, so threads made by the
 * first still exist in the second. Each test calls takeSeat to get the store and the sending
 * functions, sends scripted prompts, waits for the thread to come to rest, then compares the
 * host's record with what was sent.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { ThreadSnapshot } from '../../contracts/records/threads/threadSnapshot.ts'
import type { InputOutcome } from './input/deliverThreadInput.ts'
import type { SubmissionOutcome } from './launch/submission.ts'
import { openRecoveryWorld, type RecoveryWorld } from '../../remote/testing/openRecoveryWorld.ts'

let world: RecoveryWorld
beforeAll(async () => {
  world = await openRecoveryWorld()
})
afterAll(() => world.close())

/** Returns a prompt that makes the built-in practice agent answer with this text. */
const say = (text: string) => `script [{"say":"${text}"}]`

/** Loads the client, and returns what a user can do in its window. */
async function takeSeat() {
  // Imported here rather than at the top of the file, so that the client's modules are first
  // loaded after beforeAll has opened the world.
  const { useAppStore } = await import('../../state/app/store.ts')
  const { launchProjectSubmission } = await import('./launch/launchProjectSubmission.ts')
  const { sendPromptToThread } = await import('./input/sendPromptToThread.ts')
  // The project list fills asynchronously, and the lookup below asserts that the project is there.
  await expect.poll(() => useAppStore.getState().projects.length).toBeGreaterThan(0)
  const project = useAppStore.getState().projects.find(({ remoteId }) => remoteId === world.projectId)!
  return {
    useAppStore,
    sendPromptToThread,
    launch: (text: string) =>
      launchProjectSubmission(project, {
        agentKind: 'acp-generic:practice',
        config: { model: 'quick' },
        prompt: say(text),
        presentationMode: 'gui',
      }),
  }
}

it("delivers every message to the agent exactly once, even if the host's answers get lost", async () => {
  const { useAppStore, sendPromptToThread, launch } = await takeSeat()
  const { closeThreadSession } = await import('./sessions/closeThreadSession.ts')
  const { retainThreadHistory } = await import('../history/retainThreadHistory.ts')
  const { itemsOf } = await import('./testActions.ts')
  const thread = () => useAppStore.getState().threads[0]!
  const atRest = () => expect.poll(() => thread().status).toMatch(/idle|finished/)
  // Launches and later prompts report acceptance in two shapes, a plain string or an object with a
  // kind. A rejection counts as false, so it fails the expectation instead of throwing.
  const isKnownToArrive = (work: Promise<InputOutcome | SubmissionOutcome>) =>
    work.then(
      (outcome) => outcome === 'accepted' || (typeof outcome === 'object' && outcome.kind === 'accepted'),
      () => false,
    )
  const loseAnswers = (count: number) => (world.proxy.answersToLose = count)

  loseAnswers(2)
  expect(await isKnownToArrive(launch('one'))).toBe(true)
  await atRest()
  loseAnswers(1)
  expect(await isKnownToArrive(sendPromptToThread(thread().id, say('two')))).toBe(true)
  await atRest()
  expect(await isKnownToArrive(sendPromptToThread(thread().id, say('three')))).toBe(true)
  await atRest()
  // With the session closed, the fourth message also has to get through without a running session.
  await closeThreadSession(thread().id)
  expect(await isKnownToArrive(sendPromptToThread(thread().id, say('four')))).toBe(true)
  await atRest()

  const { runtimeItems } = await world.host.client.get<ThreadSnapshot>(
    `/api/threads/${thread().remoteId}/history`,
  )
  expect(runtimeItems.flatMap(({ streams }) => streams?.assistant_text ?? [])).toEqual([
    'one',
    'two',
    'three',
    'four',
  ])
  // Equal lists of ids show that the client holds the same user messages as the host in the same
  // order, with no extra copy left from a repeated send.
  const sent = runtimeItems.filter(({ type }) => type === 'user_message').map(({ id }) => id)
  expect(useAppStore.getState().runtimeItemIdsByThread[thread().id]).toEqual(sent)

  // Now send a message while the connection is down.
  await retainThreadHistory(thread().id).ready
  world.proxy.isDown = true
  world.proxy.cutSockets()
  // Not awaited yet, because the message can't be accepted until the connection is back.
  const late = isKnownToArrive(sendPromptToThread(thread().id, say('five')))
  const lastMessage = () => itemsOf(thread().id).findLast(({ type }) => type === 'user_message')
  // The message must show in the client while the proxy is still down. Only then is the connection
  // restored.
  await expect.poll(() => JSON.stringify(lastMessage()?.payload)).toContain('five')
  world.proxy.isDown = false
  expect(await late).toBe(true)
  const answers = async () =>
    (await world.hostItems(thread().remoteId!)).filter((item) => item.includes('"assistant_text":"five"'))
  await expect.poll(answers).toHaveLength(1)
})

it('an agent that was stopped before it ran starts with the next message', async () => {
  const { useAppStore, sendPromptToThread, launch } = await takeSeat()
  const { interruptThread } = await import('./input/interruptThread.ts')
  let text = 'never said'
  // The quotes are part of the match: "never said" with its closing quote doesn't match a title
  // containing "never said again", so each round finds its own thread.
  const thread = () => useAppStore.getState().threads.find(({ title }) => title.includes(`"${text}"`))!
  for (;;) {
    await launch(text)
    await interruptThread(thread().id)
    await expect.poll(() => thread().status).toMatch(/inactive|finished/)
    // Inactive means that the agent was stopped before it ran, which is the case this test needs.
    // Finished leads to another round.
    if (thread().status === 'inactive') break
    // The agent may finish before it is interrupted. Try again with another thread.
    text += ' again'
  }
  await sendPromptToThread(thread().id, say('said'))
  await expect
    .poll(() => world.hostItems(thread().remoteId!))
    .toContainEqual(expect.stringContaining('"assistant_text":"said"'))
})
