/*
 * Plays scripted agent turns through a test host and checks what the user gets to see of trouble
 * with the model: an error, a notice about retries, or a normal answer. One test calls
 * `retryOfOpenCode` directly, because that trouble arrives as a server event and not in a session
 * update. The Copilot test starts its own host, whose agent folder holds the practice agent under
 * that name.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { installPracticeAgentAs } from '../../e2e/world/standInAgent.ts'
import { hostForFolders } from '../git/testRepository.ts'
import { driveThread, script } from '../testing/driveThread.ts'
import { startTestHost } from '../testing/startTestHost.ts'
import { retryOfOpenCode } from './modelTrouble.ts'

const { host } = hostForFolders()

const codex = (told: object) => ({ sessionUpdate: 'session_info_update' as const, _meta: { codex: told } })
const say = (text: string) => ({
  sessionUpdate: 'agent_message_chunk' as const,
  content: { type: 'text' as const, text },
})
const retry = (message: string) => codex({ error: { message, additionalDetails: 'Busy', willRetry: true } })
const failed = codex({ threadStatus: { type: 'systemError' } })
/**
 * The host must show only the inner `message` of this JSON, not the whole text.
 */
const REFUSAL = '{"type":"error","error":{"type":"invalid_request_error","message":"The prompt is too long"}}'

it('shows a failure that the agent reports as a normal end of the turn, and accepts a new message', async () => {
  // The order matters: the state only says that the turn failed, and the message after it gives
  // the reason.
  const thread = await driveThread(host().client, script({ updates: [failed, say(REFUSAL)] }))
  await thread.until('error')
  expect((await thread.history()).thread.errorMessage).toBe('The prompt is too long')
  expect((await thread.lines()).at(-1)).toBe('error: The prompt is too long')
  await thread.send(script({ say: 'Well again' }))
  await thread.until('finished')
  expect((await thread.lines()).at(-1)).toBe('agent: Well again')
})

it('shows a single notice about retries until the model answers', async () => {
  const attempts = { updates: [retry('Reconnecting 1/5'), retry('Reconnecting 2/5')] }
  // The pause keeps the notice in place long enough for the poll to see it before the question
  // arrives.
  const thread = await driveThread(host().client, script(attempts, { wait: 1000 }, { ask: 'Go on?' }))
  const warnings = async () =>
    (await thread.history()).runtimeItems.flatMap(({ type, payload }) =>
      type === 'error' ? [payload.message] : [],
    )
  // The second attempt replaces the first, and the details follow the message on a new line.
  await expect.poll(warnings).toEqual(['Reconnecting 2/5\nBusy'])
  await thread.until('needs_approval')
  // The item stays in the history, but its message is emptied once the agent goes on.
  expect(await warnings()).toEqual([''])
})

it("detects retries from the events of OpenCode's server", () => {
  const event = {
    directory: '/code/bakery',
    payload: {
      id: 'evt_1',
      type: 'session.status',
      properties: {
        sessionID: 'ses_1',
        status: { type: 'retry', attempt: 1, message: 'Rate limit', next: 1798521422322 },
      },
    },
  }
  // OpenCode's event has attempt 1, the one that failed, so the text names the next one, 2.
  expect(retryOfOpenCode(event, 'ses_1')).toContain('(Rate limit). Trying again (attempt 2)')
  // One server reports on many sessions, so an event for another session must give nothing.
  expect(retryOfOpenCode(event, 'ses_2')).toBeUndefined()
})

it('continues a conversation that the agent lost in a crash', async () => {
  const thread = await driveThread(host().client, script({ lose: 'The program ended.' }))
  await thread.until('error')
  await thread.send(script({ say: 'Here' }))
  await thread.until('finished')
  expect((await thread.lines()).at(-1)).toBe('agent: Here')
})

it("separates Copilot's own status lines from its model's answers", async () => {
  const bin = mkdtempSync(join(tmpdir(), 'quorvane-copilot-'))
  installPracticeAgentAs({ bin }, 'copilot')
  const copilot = await startTestHost({ agentPath: bin })
  const again = say('Info: Request failed due to a transient API error. Retrying...')
  try {
    const thread = await driveThread(
      copilot.client,
      script({ updates: [again, say('Error: 400 Too long')] }),
      { agentKind: 'copilot' },
    )
    await thread.until('error')
    // The prefix "Error: " is cut off, and neither note may remain as an answer of the agent.
    expect((await thread.history()).thread.errorMessage).toBe('400 Too long')
    expect((await thread.lines()).filter((line) => line.startsWith('agent'))).toEqual([])
    // The text below looks just like an error note. Here the turn also reports used tokens, and
    // the host must then treat it as the model's answer.
    const usage = { inputTokens: 1, outputTokens: 1, totalTokens: 2 }
    await thread.send(
      script({ updates: [say('Error: is how such lines begin')] }, { stop: 'end_turn', usage }),
    )
    await thread.until('finished')
    expect((await thread.lines()).at(-1)).toBe('agent: Error: is how such lines begin')
  } finally {
    // The host has to stop first, because it starts its agents from this folder.
    await copilot.stop()
    rmSync(bin, { recursive: true })
  }
})
