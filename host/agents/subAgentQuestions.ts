import type {
  PermissionOption,
  RequestPermissionRequest,
  RequestPermissionResponse,
  SessionUpdate,
} from '@agentclientprotocol/sdk/unstable'
import { z } from 'zod'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import { parseJson } from '../../renderer/contracts/helpers/parseJson.ts'
import { valueAtPath } from '../../renderer/contracts/helpers/valueAtPath.ts'
import { retryOfOpenCode } from './modelTrouble.ts'
import { askOpenCode } from './openCodePort.ts'

type Thread = {
  sessionId: string
  listener: {
    onPermission(request: RequestPermissionRequest): Promise<RequestPermissionResponse>
    onUpdate(update: SessionUpdate): void
    onRetry?(message: string): void
  }
}

const AskedEvent = z.object({
  directory: z.string(),
  payload: z.object({
    type: z.literal('permission.asked'),
    properties: z.object({
      id: z.string(),
      sessionID: z.string(),
      permission: z.string(),
      patterns: z.array(z.string()).default([]),
      metadata: z
        .looseObject({ command: z.string().optional(), filepath: z.string().optional() })
        .default({}),
      tool: z.object({ callID: z.string() }).optional(),
    }),
  }),
})
type Asked = z.infer<typeof AskedEvent>

const EndedEvent = z.object({
  payload: z.object({
    type: z.literal('message.part.updated'),
    properties: z.object({
      part: z.object({ callID: z.string(), state: z.object({ status: z.enum(['completed', 'error']) }) }),
    }),
  }),
})

/**
 * The possible answers to a sub-agent's request for permission, worded like those that OpenCode itself
 * offers.
 */
const OPTIONS: PermissionOption[] = [
  { optionId: 'once', kind: 'allow_once', name: 'Allow once' },
  { optionId: 'always', kind: 'allow_always', name: 'Always allow' },
  { optionId: 'reject', kind: 'reject_once', name: 'Reject' },
]
const KINDS = { bash: 'execute', edit: 'edit', read: 'read', webfetch: 'fetch' } as const

/**
 * Answers the permission requests of OpenCode's sub-agents. Over the agent protocol, OpenCode only sends the
 * requests of the thread's own agent, so a sub-agent would silently wait forever. The host therefore reads
 * and answers the sub-agents' requests on the port that OpenCode has for its other clients.
 */
export function answerSubAgents(port: number, { sessionId, listener }: Thread, signal: AbortSignal): void {
  const asked = new Set<string>()
  const send = (path: string, directory: string, body?: object) =>
    askOpenCode(port, path, { query: { directory }, signal, ...(body && { body }) })

  /** Returns the id of the tool call with which an agent has started this sub-agent. */
  async function callOf(parentId: string, childId: string, directory: string): Promise<string | undefined> {
    const messages = (await (await send(`/session/${parentId}/message`, directory)).json()) as unknown[]
    const parts = messages.flatMap((message) => (valueAtPath(message, ['parts']) as unknown[]) ?? [])
    const call = parts.find((part) => valueAtPath(part, ['state', 'metadata', 'sessionId']) === childId)
    return valueAtPath(call, ['callID']) as string | undefined
  }

  async function answer({ directory, payload }: Asked): Promise<void> {
    const { id, sessionID, permission, patterns, metadata, tool } = payload.properties
    const session: unknown = await (await send(`/session/${sessionID}`, directory)).json()
    const parentId = valueAtPath(session, ['parentID'])
    if (typeof parentId !== 'string') return
    const parentToolCallId = await callOf(parentId, sessionID, directory)
    const toolCallId = tool?.callID ?? id
    asked.add(toolCallId)
    const { command, filepath } = metadata
    const { outcome } = await listener.onPermission({
      sessionId,
      toolCall: {
        toolCallId,
        status: 'pending',
        title: command ?? filepath ?? patterns.join(', '),
        kind: KINDS[permission as keyof typeof KINDS] ?? 'other',
        rawInput: metadata,
        ...(filepath && { locations: [{ path: filepath }] }),
        _meta: { parentToolCallId },
      },
      options: OPTIONS,
    })
    const reply = outcome.outcome === 'selected' ? outcome.optionId : 'reject'
    await send(`/permission/${id}/reply`, directory, { reply })
  }

  function hear(event: unknown): void {
    const question = AskedEvent.safeParse(event)
    // Ignore failures: the sub-agent may have stopped while the user was answering.
    if (question.success) return ignoreFailure(answer(question.data))
    const retry = retryOfOpenCode(event, sessionId)
    if (retry) return listener.onRetry?.(retry)
    const ended = EndedEvent.safeParse(event)
    if (!ended.success) return
    const { callID: toolCallId, state } = ended.data.payload.properties.part
    const status = state.status === 'error' ? 'failed' : state.status
    if (asked.delete(toolCallId)) listener.onUpdate({ sessionUpdate: 'tool_call_update', toolCallId, status })
  }

  async function listen(): Promise<void> {
    const { body } = await askOpenCode(port, '/global/event', { signal })
    for await (const line of linesOf(body as unknown as AsyncIterable<Uint8Array>))
      if (line.startsWith('data:')) hear(parseJson(line.slice(5)))
  }

  // The connection fails when OpenCode's process ends, so ignore that.
  ignoreFailure(listen())
}

/**
 * Splits a stream into lines. In some versions, Node's own reader also splits at Unicode's line separators,
 * which may occur within JSON and would break the event.
 */
async function* linesOf(body: AsyncIterable<Uint8Array>): AsyncGenerator<string> {
  const decoder = new TextDecoder()
  let unfinished = ''
  for await (const bytes of body) {
    const text = decoder.decode(bytes, { stream: true })
    const [first = '', ...others] = text.split('\n')
    unfinished += first
    if (others.length === 0) continue
    yield unfinished
    unfinished = others.pop()!
    yield* others
  }
}
