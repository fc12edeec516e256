import { randomUUID } from 'node:crypto'
import { expect } from 'vitest'
import type { Project } from '../../renderer/contracts/records/projects/project.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { ThreadConfig } from '../../renderer/contracts/records/threads/threadConfig.ts'
import type { ThreadSnapshot } from '../../renderer/contracts/records/threads/threadSnapshot.ts'
import { readConversation } from './readHistory.ts'
import type { TestClient } from './testClient.ts'

/** Adds a folder that the user trusts as a project, and returns its id. */
export async function addProject(client: TestClient, path: string): Promise<string> {
  const command = { kind: 'add-existing', path }
  const { project } = await client.post<{ project: Project }>('/api/projects/command', command)
  await client.call('trustFolder', { projectLocation: project.location })
  return project.id
}

type Start = { projectId: string; agentKind: string; config: ThreadConfig; prompt: string }

/** Starts a thread, and returns functions to use it like a user. */
export async function startConversation(client: TestClient, start: Start) {
  const threadId = randomUUID()
  const path = `/api/threads/${threadId}`
  await client.post(`${path}/command`, { kind: 'start', ...start })
  const history = () => client.get<ThreadSnapshot>(`${path}/history`)
  const status = async () => (await history()).thread.status
  const request = async () => (await history()).runtimeItems.find(({ type }) => type === 'pending_request')
  return {
    threadId,
    history,
    status,
    request,
    lines: () => readConversation(client, threadId),
    post: (action: string, body: object = {}) => client.post(`${path}/${action}`, body),
    until: (wanted: Thread['status']) => expect.poll(status).toBe(wanted),
    async answer(response: object) {
      const { requestId } = (await request())!.payload
      await client.post(`${path}/requests/resolve`, { requestId, method: 'requestPermission', response })
    },
  }
}
