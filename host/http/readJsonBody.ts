import type { IncomingMessage } from 'node:http'
import type * as z from 'zod'
import { HostError } from './hostError.ts'

const MAX_BODY_BYTES = 64 * 1024 * 1024

/** The request's body as its schema wants it. No body counts as an empty record. */
export async function readJsonBody(request: IncomingMessage, schema: z.ZodType): Promise<unknown> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > MAX_BODY_BYTES) throw new HostError(413, 'body_too_large', 'The request is too large.')
    chunks.push(chunk)
  }
  const text = Buffer.concat(chunks).toString('utf8').trim()
  let value: unknown
  try {
    value = text === '' ? {} : JSON.parse(text)
  } catch {
    throw new HostError(400, 'invalid_request', 'The request is not valid JSON.')
  }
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
