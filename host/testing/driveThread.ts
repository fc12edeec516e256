/*
 * Lets a test use a thread through the same HTTP routes for its whole life. `driveThread` posts
 * the start command, and the functions it returns all work on that thread's path. They keep no
 * copy of its state: whatever depends on the status or on an open request fetches the history
 * again.
 */
import { randomUUID } from 'node:crypto'
import { expect } from 'vitest'
import { HOME_PROJECT_ID } from '../../renderer/contracts/records/projects/project.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { ThreadSnapshot } from '../../renderer/contracts/records/threads/threadSnapshot.ts'
import type { ScriptStep } from '../agents/practice/script.ts'
import { PRACTICE_AGENT_KIND } from '../agents/practiceAgent.ts'
import { readConversation } from './readHistory.ts'
import type { TestClient } from './testClient.ts'

export const config = { model: 'quick' }
export const script = (...steps: ScriptStep[]) => `script ${JSON.stringify(steps)}`

/** Starts a thread with the practice agent, and returns functions to use it like a user. */
export async function driveThread(client: TestClient, prompt: string, start: object = {}) {
  const threadId = randomUUID()
  const path = `/api/threads/${threadId}`
  const command = {
    kind: 'start',
    projectId: HOME_PROJECT_ID,
    agentKind: PRACTICE_AGENT_KIND,
    config,
    prompt,
  }
  // The fields of `start` come last, so they replace the defaults, such as `config`. This doesn't
  // wait for the agent to reach a certain status; use `until` for that.
  await client.post(`${path}/command`, { ...command, ...start })
  const history = () => client.get<ThreadSnapshot>(`${path}/history`)
  async function openRequestId() {
    // Takes the first pending request if several are open. If there is none, the next line throws,
    // so wait until the agent has asked before calling `answer`.
    const open = (await history()).runtimeItems.find(({ type }) => type === 'pending_request')
    return open!.payload.requestId
  }
  return {
    threadId,
    history,
    openRequestId,
    lines: () => readConversation(client, threadId),
    post: (action: string, body: object = {}) => client.post(`${path}/${action}`, body),
    // Sends the shared `config`, even if the thread was started with another one.
    send: (text: string) => client.post(`${path}/send`, { prompt: text, config }),
    /**
     * Sends a message with the command that starts a thread. If the thread's agent has ended, this starts it
     * again.
     */
    restart: (input: object) => client.post(`${path}/command`, { ...command, ...start, ...input }),
    // Fetches the history repeatedly, and fails the test if the status doesn't appear before the
    // poll times out.
    async until(status: Thread['status']) {
      await expect.poll(async () => (await history()).thread.status).toBe(status)
    },
    async answer(optionId: string) {
      await client.post(`${path}/requests/resolve`, {
        requestId: await openRequestId(),
        method: 'requestPermission',
        response: { optionId },
      })
    },
  }
}
