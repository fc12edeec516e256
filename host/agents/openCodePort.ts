import { randomBytes } from 'node:crypto'
import type { SessionInfo, Usage } from '@agentclientprotocol/sdk/unstable'
import * as z from 'zod'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import { withTimeLimit } from '../withTimeLimit.ts'

/**
 * The credentials for the port that OpenCode always opens, by default without a password. Anyone who can use
 * the port can run commands as the user. That includes other users of this machine, and web pages that send a
 * plain form or use DNS rebinding.
 */
const [USER, PASSWORD] = ['quorvane', randomBytes(24).toString('base64url')]
export const PORT_ACCESS = {
  OPENCODE_SERVER_USERNAME: USER,
  OPENCODE_SERVER_PASSWORD: PASSWORD,
  // Kilo Code is based on OpenCode, and has other names for these variables.
  KILO_SERVER_USERNAME: USER,
  KILO_SERVER_PASSWORD: PASSWORD,
}

type Call = { query?: Record<string, string>; body?: object; signal: AbortSignal }

/** Sends a request to the API that OpenCode has for its other clients. */
export async function askOpenCode(
  port: number,
  path: string,
  { query, body, signal }: Call,
): Promise<Response> {
  const authorization = `Basic ${Buffer.from(`${USER}:${PASSWORD}`).toString('base64')}`
  const headers = { 'content-type': 'application/json', authorization }
  const post = body && { method: 'POST', body: JSON.stringify(body) }
  const search = query ? `?${new URLSearchParams(query).toString()}` : ''
  const answer = await fetch(`http://127.0.0.1:${port}${path}${search}`, { headers, signal, ...post })
  if (!answer.ok) throw new Error(`OpenCode answered ${path} with status ${answer.status}.`)
  return answer
}

/**
 * Makes OpenCode start its services for a folder while the user is still writing, by asking for the folder's
 * files. Otherwise they only start with the first message, which then takes three times as long.
 */
export function startFolderServices(port: number, directory: string, signal: AbortSignal): void {
  const listed = askOpenCode(port, '/file', { query: { directory, path: '' }, signal })
  ignoreFailure(listed.then((answer) => answer.body?.cancel()))
}

const TELL_LIMIT_MS = 5000

/**
 * Adds texts to a conversation without starting a turn. Uses OpenCode's own server, because the agent
 * protocol has no message for this.
 */
export async function tellOpenCode(
  port: number,
  { sessionId, directory }: { sessionId: string; directory: string },
  texts: readonly string[],
  ended: AbortSignal,
): Promise<void> {
  const parts = texts.map((text) => ({ type: 'text', text, synthetic: true }))
  const signal = withTimeLimit(ended, TELL_LIMIT_MS)
  const body = { noReply: true, parts }
  const answer = await askOpenCode(port, `/session/${sessionId}/message`, {
    query: { directory },
    body,
    signal,
  })
  await answer.body?.cancel()
}

const SessionsSchema = z.array(
  z.object({
    id: z.string(),
    directory: z.string(),
    title: z.string(),
    time: z.object({ updated: z.number() }),
  }),
)

/** The conversations of all folders, without those of sub-agents. */
export async function listOpenCodeSessions(
  port: number,
  limit: number,
  signal: AbortSignal,
): Promise<SessionInfo[]> {
  const query = { roots: 'true', limit: String(limit) }
  const answer = await askOpenCode(port, '/experimental/session', { query, signal })
  return SessionsSchema.parse(await answer.json()).map(({ id, directory, title, time }) => ({
    sessionId: id,
    cwd: directory,
    title,
    updatedAt: new Date(time.updated).toISOString(),
  }))
}

const SessionSchema = z.object({
  cost: z.number().default(0),
  tokens: z.object({
    input: z.number(),
    output: z.number(),
    reasoning: z.number(),
    cache: z.object({ read: z.number(), write: z.number() }),
  }),
})
const COUNT_LIMIT_MS = 10_000

/**
 * What a turn has used. The cost of sub-agents is separate, because they have separate sessions, and OpenCode
 * doesn't include them in the cost of the thread's session.
 */
export type CountedTurn = { usage: Usage; helpersCostUsd: number }

/**
 * Returns a function that counts what a turn has used. Call it at the end of each turn. OpenCode's own answer
 * only counts the last call to the model, and a turn may have many.
 */
export function countOpenCodeTurns(
  port: number,
  { sessionId, directory }: { sessionId: string; directory: string },
  ended: AbortSignal,
): () => Promise<CountedTurn | undefined> {
  async function readSum() {
    const signal = withTimeLimit(ended, COUNT_LIMIT_MS)
    const read = async (path: string): Promise<unknown> =>
      (await askOpenCode(port, path, { query: { directory }, signal })).json()
    const path = `/session/${sessionId}`
    const [own, ofHelpers] = await Promise.all([read(path), read(`${path}/children`)])
    const helpers = z.array(SessionSchema).parse(ofHelpers)
    const all = [SessionSchema.parse(own), ...helpers].map(({ tokens }) => tokens)
    const sumOf = (count: (tokens: (typeof all)[number]) => number) =>
      all.reduce((sum, tokens) => sum + count(tokens), 0)
    return {
      input: sumOf(({ input }) => input),
      output: sumOf(({ output, reasoning }) => output + reasoning),
      read: sumOf(({ cache }) => cache.read),
      write: sumOf(({ cache }) => cache.write),
      helpersCostUsd: helpers.reduce((sum, { cost }) => sum + cost, 0),
    }
  }
  const sumNow = () => readSum().catch(() => undefined)
  let sum = sumNow()
  return async () => {
    const before = await sum
    const now = await (sum = sumNow())
    if (!before || !now) return undefined
    const inputTokens = now.input - before.input
    const outputTokens = now.output - before.output
    const cachedReadTokens = now.read - before.read
    const cachedWriteTokens = now.write - before.write
    const totalTokens = inputTokens + outputTokens + cachedReadTokens + cachedWriteTokens
    return {
      usage: { inputTokens, outputTokens, cachedReadTokens, cachedWriteTokens, totalTokens },
      helpersCostUsd: now.helpersCostUsd - before.helpersCostUsd,
    }
  }
}
