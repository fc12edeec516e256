import { WebSocket } from 'ws'
import type { HostSocketFrame } from '../../renderer/contracts/wire/frames.ts'
import { HEADERS, SOCKET_QUERY } from '../../renderer/contracts/wire/names.ts'
import { DEFAULT_PAIRING_SCOPES, type Scope } from '../../renderer/contracts/wire/scopes.ts'

export type RequestOptions = { commandId?: string; headers?: Record<string, string> }

/** A request that the host has refused, with the host's error. */
export class TestRequestError extends Error {
  override name = 'TestRequestError'
  readonly status: number
  readonly code: string

  constructor(status: number, code: string, message: string) {
    super(message)
    this.status = status
    this.code = code
  }
}

export type TestClient = {
  address: string
  accessToken: string
  get<T>(path: string, options?: RequestOptions): Promise<T>
  post<T>(path: string, body?: unknown, options?: RequestOptions): Promise<T>
  remove(path: string, body?: unknown): Promise<unknown>
  call<T>(procedure: string, payload?: unknown): Promise<T>
  connect(query?: Record<string, string>): Promise<TestSocket>
}

export type TestSocket = {
  /** Everything received so far. */
  frames: HostSocketFrame[]
  /** Returns the first frame that passes the test, whether it was already received or not. */
  next<T extends HostSocketFrame>(test: (frame: HostSocketFrame) => frame is T): Promise<T>
  next(test: (frame: HostSocketFrame) => boolean): Promise<HostSocketFrame>
  send(message: object): void
  close(): Promise<void>
  closed: Promise<{ code: number; reason: string }>
}

export async function createTestClient(
  address: string,
  credential: string,
  scopes: readonly Scope[] = DEFAULT_PAIRING_SCOPES,
): Promise<TestClient> {
  const client: TestClient = {
    address,
    accessToken: '',
    get: (path, options) => request('GET', path, undefined, options),
    post: (path, body, options) => request('POST', path, body, options),
    remove: (path, body) => request('DELETE', path, body),
    async call<T>(procedure: string, payload: unknown = {}) {
      const answer = await client.post<{ result: T }>('/api/git/call', { procedure, payload })
      return answer.result
    },
    async connect(query = {}) {
      const { ticket } = await client.post<{ ticket: string }>('/api/auth/websocket-ticket')
      const url = `${client.address.replace('http', 'ws')}/ws?${new URLSearchParams({ [SOCKET_QUERY.ticket]: ticket, ...query })}`
      return openTestSocket(url)
    },
  }
  async function request<T>(
    method: string,
    path: string,
    body: unknown,
    options: RequestOptions = {},
  ): Promise<T> {
    const send = () =>
      fetch(client.address + path, {
        method,
        headers: {
          authorization: `Bearer ${client.accessToken}`,
          ...(body === undefined ? {} : { 'content-type': 'application/json' }),
          ...(options.commandId ? { [HEADERS.commandId]: options.commandId } : {}),
          ...options.headers,
        },
        ...(body === undefined ? {} : { body: JSON.stringify(body) }),
      })
    // The host may close an idle connection just as it is used again, so retry.
    const response = await send().catch((error: Error & { cause?: { code?: string } }) => {
      if (error.cause?.code !== 'ECONNRESET') throw error
      return send()
    })
    const answer = (await response.json()) as T & { error?: { code: string; message: string } }
    if (response.ok) return answer
    throw new TestRequestError(response.status, answer.error?.code ?? '', answer.error?.message ?? '')
  }
  const grant = await client.post<{ accessToken: string }>('/oauth/token', {
    grantType: 'pairing-token',
    credential,
    scopes,
    client: { label: 'Test', deviceType: 'desktop' },
  })
  client.accessToken = grant.accessToken
  return client
}

async function openTestSocket(url: string): Promise<TestSocket> {
  const socket = new WebSocket(url)
  const frames: HostSocketFrame[] = []
  const waiting = new Set<(frame: HostSocketFrame) => void>()
  socket.on('message', (data: Buffer) => {
    const frame = JSON.parse(data.toString('utf8')) as HostSocketFrame
    frames.push(frame)
    for (const look of waiting) look(frame)
  })
  const closed = new Promise<{ code: number; reason: string }>((resolve) =>
    socket.once('close', (code, reason) => resolve({ code, reason: reason.toString('utf8') })),
  )
  await new Promise((resolve, reject) => socket.once('open', resolve).once('error', reject))
  return {
    frames,
    next: (test: (frame: HostSocketFrame) => boolean) =>
      new Promise<never>((resolve) => {
        const known = frames.find(test)
        if (known) return resolve(known as never)
        const look = (frame: HostSocketFrame) => {
          if (!test(frame)) return
          waiting.delete(look)
          resolve(frame as never)
        }
        waiting.add(look)
      }),
    send: (message) => socket.send(JSON.stringify(message)),
    async close() {
      socket.close()
      await closed
    },
    closed,
  }
}
