import { randomBytes } from 'node:crypto'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'

/**
 * Whoever reaches OpenCode's port can run commands as the user: other users of the machine, and web pages that send it a
 * plain form or rebind a name to it. It always listens, and by itself it lets everybody in.
 */
export const PORT_ACCESS = {
  OPENCODE_SERVER_USERNAME: 'quorvane',
  OPENCODE_SERVER_PASSWORD: randomBytes(24).toString('base64url'),
}

type Call = { query?: Record<string, string>; body?: object; signal: AbortSignal }

/** Asks what it serves to its other clients there. */
export async function askOpenCode(
  port: number,
  path: string,
  { query, body, signal }: Call,
): Promise<Response> {
  const { OPENCODE_SERVER_USERNAME: user, OPENCODE_SERVER_PASSWORD: password } = PORT_ACCESS
  const authorization = `Basic ${Buffer.from(`${user}:${password}`).toString('base64')}`
  const headers = { 'content-type': 'application/json', authorization }
  const post = body && { method: 'POST', body: JSON.stringify(body) }
  const search = query ? `?${new URLSearchParams(query).toString()}` : ''
  const answer = await fetch(`http://127.0.0.1:${port}${path}${search}`, { headers, signal, ...post })
  if (!answer.ok) throw new Error(`OpenCode answered ${path} with ${answer.status}.`)
  return answer
}

/**
 * OpenCode starts what it needs for a folder only with the first message that it gets there, which then takes three times
 * as long. Asked for the folder's files, it does so while the user is still writing.
 */
export function startFolderServices(port: number, directory: string, signal: AbortSignal): void {
  const listed = askOpenCode(port, '/file', { query: { directory, path: '' }, signal })
  ignoreFailure(listed.then((answer) => answer.body?.cancel()))
}
