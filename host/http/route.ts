import type { IncomingMessage } from 'node:http'
import type { Readable } from 'node:stream'
import type * as z from 'zod'
import type { Scope } from '../../renderer/contracts/wire/scopes.ts'
import type { BodySize } from './readBody.ts'
import type { Session } from './session.ts'

/**
 * One route of the host. Create it with `get`, `post`, `remove` or `upload`, which infer the path parameters.
 * The handler returns a JSON value (`undefined` becomes `{}`) or a `RawAnswer`, or throws a `HostError`.
 */
export type Route = {
  method: 'GET' | 'POST' | 'DELETE'
  /** Segments that start with a colon are parameters: `/api/threads/:threadId/send`. */
  path: string
  /**
   * The scope that the session needs. `open` routes need no token, except for pages of another origin. For
   * `ticket` routes, the handler itself checks a secret in the request, from any origin.
   */
  scope: Scope | 'open' | 'ticket'
  /**
   * The maximum body size. Keep it small for commands, and large enough for text that users write or paste.
   */
  size?: BodySize | ((session: Session) => number)
  /** The schema of the body. Omitted if the handler reads `bytes` itself. */
  body?: z.ZodType
  /**
   * Whether to accept a request without a token, such as an image URL with a ticket. The
   * handler then gets an empty session.
   */
  admits?(query: URLSearchParams): boolean
  /**
   * For routes with several operations: checks whether the session may run the requested one, and returns its
   * name, or undefined for a read. The host stores a command's answer under this name, and sends it again if
   * the client repeats the command.
   */
  operation?(body: unknown, session: Session, bodyBytes: number): string | undefined
  handle(call: RouteCall<Record<string, string>, unknown>): unknown
}

export type RouteCall<Params, Body> = {
  params: Params
  query: URLSearchParams
  body: Body
  /** Has no scopes if the request needed no token. */
  session: Session
  request: IncomingMessage
  /** The raw body. Throws while reading if the body exceeds `size`. */
  bytes: AsyncIterable<Buffer>
  /** Aborts when the client disconnects, unless it can fetch the result later. */
  signal: AbortSignal
  /**
   * Runs the writes, and stores the command's receipt (the answer to repeated requests), in one transaction.
   * A repeated command thus finds both or neither, even after a crash. Without `commit`, the receipt is
   * stored after the handler has returned.
   */
  commit<T>(write: () => T): T
}

/** A response that isn't JSON, with its own headers. */
export class RawAnswer {
  readonly status: number
  readonly headers: Record<string, string | number>
  readonly body: Readable | Uint8Array | string

  constructor(
    body: Readable | Uint8Array | string,
    headers: Record<string, string | number>,
    status: number = 200,
  ) {
    this.body = body
    this.headers = headers
    this.status = status
  }
}

type PathParams<Path extends string> = Path extends `${string}:${infer Name}/${infer Rest}`
  ? { [Key in Name]: string } & PathParams<Rest>
  : Path extends `${string}:${infer Name}`
    ? { [Key in Name]: string }
    : unknown

type Handler<Path extends string, Body> = (call: RouteCall<PathParams<Path>, Body>) => unknown

export function get<Path extends string>(
  path: Path,
  scope: Route['scope'],
  handle: Handler<Path, undefined>,
): Route {
  return { method: 'GET', path, scope, handle: handle as Route['handle'] }
}

export function post<Path extends string, Schema extends z.ZodType>(
  path: Path,
  scope: Route['scope'],
  size: BodySize,
  body: Schema,
  handle: Handler<Path, z.output<Schema>>,
): Route {
  return { method: 'POST', path, scope, size, body, handle: handle as Route['handle'] }
}

/**
 * Repeated deletions are harmless, so the host doesn't store the answers of DELETE routes for repeated
 * requests.
 */
export function remove<Path extends string, Schema extends z.ZodType>(
  path: Path,
  scope: Route['scope'],
  size: BodySize,
  body: Schema,
  handle: Handler<Path, z.output<Schema>>,
): Route {
  return { method: 'DELETE', path, scope, size, body, handle: handle as Route['handle'] }
}

/** A POST route whose handler reads the body from `bytes`, for example a file. */
export function upload<Path extends string>(
  path: Path,
  scope: Route['scope'],
  size: BodySize,
  handle: Handler<Path, undefined>,
): Route {
  return { method: 'POST', path, scope, size, handle: handle as Route['handle'] }
}
