/*
 * Checks that Cursor's own kinds of requests reach the user, and that the response returns to the
 * agent in the expected form. Each case starts a Node process with the `ASKS` script, which sends
 * its request during a prompt. `createOpenRequests` opens the request and the test answers it. The
 * script then sends the outcome back as message text, which `said` collects, before it ends the
 * turn.
 */
import { expect, it } from 'vitest'
import type { RuntimeEvent } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import { testFolder } from '../git/testRepository.ts'
import { createOpenRequests } from '../threads/openRequests.ts'
import { startAgentSession } from './agentSession.ts'
import { ownPlace } from '../trust/trustedPlace.ts'

/**
 * An agent that sends the host a prepared request when it gets a prompt, and then replies with the host's
 * answer.
 */
const ASKS = `
  const send = (message) => console.log(JSON.stringify({ jsonrpc: '2.0', ...message }))
  let turn
  require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, method, result, error } = JSON.parse(line)
    if (method === 'initialize') send({ id, result: { protocolVersion: 1 } })
    else if (method === 'session/new') send({ id, result: { sessionId: 's' } })
    else if (method === 'session/prompt') {
      turn = id
      const [method, params] = JSON.parse(process.argv[1])
      send({ id: 'question', method, params: { toolCallId: 'call', ...params } })
    } else if (id === 'question') {
      const content = { type: 'text', text: JSON.stringify(result?.outcome ?? error) }
      send({ method: 'session/update', params: { sessionId: 's', update: { sessionUpdate: 'agent_message_chunk', content } } })
      send({ id: turn, result: { stopReason: 'end_turn' } })
    }
  })`

const flour = {
  id: 'flour',
  prompt: 'Which flour?',
  options: [
    { id: 'r', label: 'Rye' },
    { id: 'w', label: 'Wheat' },
  ],
}
/**
 * Takes a list of answers. `Rye` matches an option and is returned as its id `r`, while `Seeds`
 * matches none and is returned as `freeformText`.
 */
const toppings = { ...flour, id: 'toppings', prompt: 'What else?', allowMultiple: true }
const answered = (...answers: object[]) => ({ outcome: 'answered', answers })

it.each([
  [
    'cursor/ask_question',
    { questions: [flour, toppings] },
    { answers: { flour: 'Wheat', toppings: ['Rye', 'Seeds'] } },
    answered(
      { questionId: 'flour', selectedOptionIds: ['w'] },
      { questionId: 'toppings', selectedOptionIds: ['r'], freeformText: 'Seeds' },
    ),
  ],
  ['_cursor/ask_question', { questions: [flour] }, {}, { outcome: 'skipped' }],
  ['cursor/create_plan', { plan: '# Bake' }, { optionId: 'accept' }, { outcome: 'accepted' }],
  ['cursor/create_plan', { plan: '# Bake' }, { optionId: 'reject' }, { outcome: 'rejected' }],
])("returns the user's response to Cursor's request %s as $3", async (method, params, response, outcome) => {
  const opened: RuntimeEvent[] = []
  // The response is given from a timer, so it comes after the code that reported the event has
  // returned, and not while the request is still being opened.
  const requests = createOpenRequests({ threadId: 't', cwd: () => '/' }, (events) => {
    for (const event of events) {
      if (event.type !== 'request.opened') continue
      opened.push(event)
      setTimeout(() => requests.answer(event.requestId, response))
    }
  })
  const said: unknown[] = []
  // With `-e`, `process.argv` contains no script path, so the prepared request is at index 1,
  // where `ASKS` reads it.
  const session = await startAgentSession({
    definition: {
      kind: 'cursor',
      label: 'Cursor',
      command: process.execPath,
      args: ['-e', ASKS, JSON.stringify([method, params])],
    },
    cwd: ownPlace(testFolder().path),
    mcpServers: [],
    appVersion: '0',
    listener: {
      onPermission: requests.permission,
      onElicitation: requests.elicitation,
      onUpdate: (update: { content?: { text: string } }) => update.content && said.push(update.content.text),
      onOptionsChanged() {},
    } as never,
  })
  expect(await session.prompt([{ type: 'text', text: 'Go' }])).toBe('end_turn')
  // The script sends the error if there is no outcome, so a refused request shows up here as a
  // different text. The comparison is between JSON strings, so the order of the keys counts too.
  expect(said).toEqual([JSON.stringify(outcome)])
  // A plan is presented as a call of `ExitPlanMode`, and questions as a form. The empty object
  // matches a form with any content.
  const details = 'plan' in params ? { toolName: 'ExitPlanMode', input: params } : { userInputForm: {} }
  expect(opened).toMatchObject([{ payload: { details } }])
  await session.close()
})
