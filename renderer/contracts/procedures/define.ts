import * as z from 'zod'
import type { RemoteAdapterOwner, RemoteRouteEntry } from './remoteRoute.ts'

/*
 * Turns the tables of procedures into descriptors. Schemas are built on first use and then cached: building
 * all of them at start would take longer than showing the first screen.
 */

/**
 * Where a procedure belongs if the desktop shell and the host are separate processes: `main-local` in the
 * shell, `supervisor` in the host. Here, both are one process, so this has no effect.
 */
export type ProcedureTransport = 'main-local' | 'supervisor'

export interface ProcedureDescriptor<
  Args extends readonly unknown[] = unknown[],
  Payload = unknown,
  Result = unknown,
> {
  readonly channel: string
  readonly transport: ProcedureTransport
  readonly payloadSchema: z.ZodType<Payload>
  parseArgs(...args: Args): Payload
  /** If absent, the result isn't validated. `VOID_RESULT` means that the procedure returns nothing. */
  readonly resultSchema?: z.ZodType<Result> | undefined
  readonly remote?: RemoteRouteEntry | undefined
  readonly adapter?: RemoteAdapterOwner | undefined
}

const noResult = z
  .never({ error: 'void results are omitted from the wire; null is not a unit value' })
  .describe('omitted')
export const VOID_RESULT = noResult as typeof noResult & { readonly isVoidResult: true }

export const EMPTY_PAYLOAD_SCHEMA = z.object({})

/** A schema, or a function that builds it when it is first needed. */
type Deferred<Schema extends z.ZodType = z.ZodType> = Schema | (() => Schema)

/**
 * Marks a result that isn't validated here. It either comes over the desktop shell's own channel, or from a
 * separate HTTP endpoint whose client validates it.
 */
export type Unchecked<Result> = { readonly uncheckedResult: Result }
const uncheckedMark = {}
export function unchecked<Result>(): Unchecked<Result> {
  return uncheckedMark as Unchecked<Result>
}

/** One procedure in a group's table. Without a payload it takes no arguments. */
export type ProcedureRow = {
  payload?: Deferred
  /**
   * Turns positional arguments into the payload that the schema then validates. By default, the payload is
   * the first argument.
   */
  args?: (...args: never[]) => unknown
  result?: Deferred | Unchecked<unknown>
  /** The procedure's own transport, if it differs from that of the group. */
  transport?: ProcedureTransport
  /**
   * How to call the procedure on another desktop. Most procedures without this or `adapter` only run on the
   * local host.
   */
  remote?: RemoteRouteEntry
  /**
   * Set instead of `remote` if hosts have a separate HTTP endpoint for the procedure. Says which member of
   * the payload determines the desktop to call.
   */
  adapter?: RemoteAdapterOwner
}

type Built<T> = T extends () => infer Schema ? Schema : T
type PayloadOf<Row> = Row extends { payload: infer P } ? z.output<Built<P>> : Record<string, never>
type ArgsOf<Row> = Row extends { args: (...args: infer Args) => unknown }
  ? Args
  : Row extends { payload: infer P }
    ? undefined extends z.input<Built<P>>
      ? [payload?: z.input<Built<P>>]
      : [payload: z.input<Built<P>>]
    : []
type ResultOf<Row> = Row extends { result: infer R }
  ? R extends Unchecked<infer Result>
    ? Result
    : Built<R> extends typeof VOID_RESULT
      ? void
      : z.output<Built<R>>
  : unknown

export type ProcedureGroup<Rows> = {
  readonly [Name in keyof Rows]: ProcedureDescriptor<
    ArgsOf<Rows[Name]>,
    PayloadOf<Rows[Name]>,
    ResultOf<Rows[Name]>
  > &
    Pick<Rows[Name], keyof Rows[Name] & ('remote' | 'adapter')>
}

export function defineProcedureGroup<Rows extends Record<string, ProcedureRow>>(
  transport: ProcedureTransport,
  rows: Rows,
): ProcedureGroup<Rows> {
  const group: Record<string, ProcedureDescriptor> = {}
  for (const name in rows) {
    const row: ProcedureRow = rows[name]!
    const { remote, adapter } = row
    group[name] = Object.assign(fromRow(name, transport, row), { remote, adapter })
  }
  return group as ProcedureGroup<Rows>
}

function fromRow(name: string, groupTransport: ProcedureTransport, row: ProcedureRow): ProcedureDescriptor {
  const transport = row.transport ?? groupTransport
  const result = row.result === uncheckedMark ? undefined : (row.result as Deferred | undefined)
  if (!row.payload) return defineNoArgProcedure(name, transport, result)
  if (!row.args) return defineSchemaProcedure(name, transport, row.payload, result)
  return defineProcedure(name, transport, row.payload, row.args as ArgumentParser, result)
}

type ArgumentParser = (...args: unknown[]) => unknown
const firstArgument: ArgumentParser = (payload) => payload
const noArguments: ArgumentParser = () => ({})

export function defineProcedure(
  name: string,
  transport: ProcedureTransport,
  payload: Deferred,
  toPayload: ArgumentParser,
  result?: Deferred,
): ProcedureDescriptor {
  return new Procedure(name, transport, payload, toPayload, result)
}

/** Defines a procedure in the usual form: the first argument is the payload, and further ones are ignored. */
export function defineSchemaProcedure(
  name: string,
  transport: ProcedureTransport,
  payload: Deferred,
  result?: Deferred,
): ProcedureDescriptor {
  return defineProcedure(name, transport, payload, firstArgument, result)
}

export function defineNoArgProcedure(
  name: string,
  transport: ProcedureTransport,
  result?: Deferred,
): ProcedureDescriptor {
  return defineProcedure(name, transport, EMPTY_PAYLOAD_SCHEMA, noArguments, result)
}

/** Does no work until it is used: there are hundreds of procedures, and a window calls a few dozen. */
class Procedure implements ProcedureDescriptor {
  readonly transport: ProcedureTransport
  readonly #name: string
  readonly #toPayload: ArgumentParser
  #payload: Deferred
  #result: Deferred | undefined

  constructor(
    name: string,
    transport: ProcedureTransport,
    payload: Deferred,
    toPayload: ArgumentParser,
    result: Deferred | undefined,
  ) {
    this.#name = name
    this.transport = transport
    this.#payload = payload
    this.#toPayload = toPayload
    this.#result = result
  }

  get channel(): string {
    return procedureChannel(this.#name)
  }

  get payloadSchema(): z.ZodType {
    return (this.#payload = built(this.#payload))
  }

  get resultSchema(): z.ZodType | undefined {
    return this.#result && (this.#result = built(this.#result))
  }

  parseArgs(...args: unknown[]): unknown {
    return parseWithSchema(this.payloadSchema, this.#toPayload(...args))
  }
}

function built(deferred: Deferred): z.ZodType {
  return typeof deferred === 'function' ? deferred() : deferred
}

export function procedureChannel(name: string): string {
  return `quorvane:${toKebabCase(name)}`
}

export function toKebabCase(name: string): string {
  return name.replace(/([a-z0-9])([A-Z])/g, '$1-$2').toLowerCase()
}

export function parseWithSchema<Schema extends z.ZodType>(schema: Schema, value: unknown): z.output<Schema> {
  return schema.parse(value)
}
