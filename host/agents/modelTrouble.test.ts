import { expect, it } from 'vitest'
import { hostForFolders } from '../git/testRepository.ts'
import { driveThread, script } from '../testing/driveThread.ts'

const { host } = hostForFolders()

const codex = (told: object) => ({ sessionUpdate: 'session_info_update' as const, _meta: { codex: told } })
const say = (text: string) => ({
  sessionUpdate: 'agent_message_chunk' as const,
  content: { type: 'text' as const, text },
})
const retry = (message: string) => codex({ error: { message, additionalDetails: 'Busy', willRetry: true } })
const failed = codex({ threadStatus: { type: 'systemError' } })
const REFUSAL = '{"type":"error","error":{"type":"invalid_request_error","message":"The prompt is too long"}}'

it('tells a failure that is reported as the end of a turn, and takes the next message', async () => {
  const thread = await driveThread(host().client, script({ updates: [failed, say(REFUSAL)] }))
  await thread.until('error')
  expect((await thread.history()).thread.errorMessage).toBe('The prompt is too long')
  expect((await thread.lines()).at(-1)).toBe('error: The prompt is too long')
  await thread.send(script({ say: 'Well again' }))
  await thread.until('finished')
  expect((await thread.lines()).at(-1)).toBe('agent: Well again')
})

it('says that a service is asked again, in one place and until it answers', async () => {
  const attempts = { updates: [retry('Reconnecting 1/5'), retry('Reconnecting 2/5')] }
  const thread = await driveThread(host().client, script(attempts, { wait: 1000 }, { ask: 'Go on?' }))
  const warnings = async () =>
    (await thread.history()).runtimeItems.flatMap(({ type, payload }) =>
      type === 'error' ? [payload.message] : [],
    )
  await expect.poll(warnings).toEqual(['Reconnecting 2/5\nBusy'])
  await thread.until('needs_approval')
  expect(await warnings()).toEqual([''])
})

it('takes up a conversation that an agent lost in a crash', async () => {
  const thread = await driveThread(host().client, script({ lose: 'The program ended.' }))
  await thread.until('error')
  await thread.send(script({ say: 'Here' }))
  await thread.until('finished')
  expect((await thread.lines()).at(-1)).toBe('agent: Here')
})
