import type { IncomingMessage } from 'node:http'
import type { Readable } from 'node:stream'
import type * as z from 'zod'
import type { Scope } from '../../renderer/contracts/wire/scopes.ts'
import type { BodySize } from './readBody.ts'
import type { Session } from './session.ts'

/**
 * One row of the route table. Write it with `get`, `post`, `remove` or `upload`, which type the parameters of the path.
 * A handler returns the JSON value to answer (nothing answers `{}`), a `RawAnswer`, or throws a `HostError`.
 */
export type Route = {
  method: 'GET' | 'POST' | 'DELETE'
  /** Segments that begin with a colon are parameters: `/api/threads/:threadId/send`. */
  path: string
  /**
   * `open` tells anybody on this machine, but no page of another origin. With `ticket` the handler checks a secret in
   * the request itself, and takes it from everywhere.
   */
  scope: Scope | 'open' | 'ticket'
  /** The most that its body may hold: for a command little, for what users write or paste what that takes. */
  size?: BodySize | ((session: Session) => number)
  /** Absent where the handler reads `bytes` by itself. */
  body?: z.ZodType
  /** Lets in a request without a token, such as an image's that names a ticket. It then has no session. */
  admits?(query: URLSearchParams): boolean
  /**
   * For a row that does several things: checks the permission for the one that is asked for and names it, or names
   * nothing when it is a read. A repeated command is answered from its receipt and never gets to `handle`.
   */
  operation?(body: unknown, session: Session, bodyLength: number): string | undefined
  handle(call: RouteCall<Record<string, string>, unknown>): unknown
}

export type RouteCall<Params, Body> = {
  params: Params
  query: URLSearchParams
  body: Body
  /** Without any scope on a route that needs no token. */
  session: Session
  request: IncomingMessage
  /** What an upload brings. Too much of it ends with an error. */
  bytes: AsyncIterable<Buffer>
  /** Aborts when the client goes away. */
  signal: AbortSignal
  /**
   * Runs writes and notes the answer in one transaction, so that a repeated command finds either both or
   * neither, even after a crash. Without it the answer is noted once the handler has returned.
   */
  commit<T>(write: () => T): T
}

/** An answer that is no JSON: bytes with headers of their own. */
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

/** It leaves no receipt: what is gone can be removed again. */
export function remove<Path extends string, Schema extends z.ZodType>(
  path: Path,
  scope: Route['scope'],
  size: BodySize,
  body: Schema,
  handle: Handler<Path, z.output<Schema>>,
): Route {
  return { method: 'DELETE', path, scope, size, body, handle: handle as Route['handle'] }
}

/** A POST whose body the handler reads from `bytes` itself, such as a file. */
export function upload<Path extends string>(
  path: Path,
  scope: Route['scope'],
  size: BodySize,
  handle: Handler<Path, undefined>,
): Route {
  return { method: 'POST', path, scope, size, handle: handle as Route['handle'] }
}
