import type * as z from 'zod'
import { isTooDeep } from '../isTooDeep.ts'
import { HostError } from './hostError.ts'

/** The request's body as its schema wants it. No body counts as an empty record. */
export function parseJsonBody(text: string, schema: z.ZodType): unknown {
  const body = text.trim()
  let value: unknown
  try {
    value = body === '' ? {} : JSON.parse(body)
  } catch {
    throw new HostError(400, 'invalid_request', 'The request is not valid JSON.')
  }
  if (isTooDeep(value)) throw new HostError(400, 'invalid_request', 'The request is nested too deeply.')
  return parseRequest(schema, value)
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
