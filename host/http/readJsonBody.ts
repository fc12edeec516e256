import type { IncomingMessage } from 'node:http'
import type * as z from 'zod'
import { isTooDeep } from '../isTooDeep.ts'
import { HostError } from './hostError.ts'

/** The request's body as its schema wants it. No body counts as an empty record. */
export async function readJsonBody(
  request: IncomingMessage,
  schema: z.ZodType,
  maxBytes: number,
): Promise<unknown> {
  const tooLarge = () => new HostError(413, 'body_too_large', 'The request is too large.')
  if (Number(request.headers['content-length']) > maxBytes) throw tooLarge()
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > maxBytes) throw tooLarge()
    chunks.push(chunk)
  }
  const text = Buffer.concat(chunks).toString('utf8').trim()
  let value: unknown
  try {
    value = text === '' ? {} : JSON.parse(text)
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
