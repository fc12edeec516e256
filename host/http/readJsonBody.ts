import type * as z from 'zod'
import { isTooDeep } from '../isTooDeep.ts'
import { HostError } from './hostError.ts'
import { tooLarge } from './readBody.ts'
import type { Session } from './session.ts'

/**
 * Validating a body with a million wrong values blocks the host for seconds, so
 * view-only clients get a limit.
 */
const MOST_VALUES_OF_VIEWERS = 20_000

/** Parses and validates the request's body. An empty body counts as `{}`. */
export function parseJsonBody(text: string, schema: z.ZodType, { scopes }: Pick<Session, 'scopes'>): unknown {
  const body = text.trim()
  let value: unknown
  try {
    value = body === '' ? {} : JSON.parse(body)
  } catch {
    throw new HostError(400, 'invalid_request', 'The request is not valid JSON.')
  }
  if (isTooDeep(value)) throw new HostError(400, 'invalid_request', 'The request is nested too deeply.')
  if (
    !scopes.includes('session:operate') &&
    countValues(value, MOST_VALUES_OF_VIEWERS) > MOST_VALUES_OF_VIEWERS
  )
    throw tooLarge()
  return parseRequest(schema, value)
}

/** Counts nested values, and stops at the limit. */
function countValues(value: unknown, limit: number): number {
  if (typeof value !== 'object' || value === null) return 1
  let count = 1
  for (const member of Array.isArray(value) ? (value as unknown[]) : Object.values(value)) {
    if (count > limit) break
    count += countValues(member, limit - count)
  }
  return count
}

export function parseRequest<Schema extends z.ZodType>(schema: Schema, value: unknown): z.output<Schema> {
  const parsed = schema.safeParse(value)
  if (parsed.success) return parsed.data
  const [issue] = parsed.error.issues
  const place = issue?.path.join('.')
  throw new HostError(
    400,
    'invalid_request',
    `The request is not valid${place ? ` at ${place}` : ''}: ${issue?.message}`,
  )
}
