import * as z from 'zod'
import { parseJson } from '../../renderer/contracts/helpers/parseJson.ts'
import { HostError } from '../http/hostError.ts'
import { runGh } from './gh.ts'

export type ForgeCall = {
  /** Sends a query or mutation and checks the answer's form. */
  query<Data>(query: string, variables: object, schema: z.ZodType<Data>): Promise<Data>
  /** Asks by path, such as `repos/<owner>/<name>/…`, and answers the body as it came. */
  rest(path: string, options?: RestOptions): Promise<string>
}

type RestOptions = { method?: 'GET' | 'POST' | 'PUT' | 'DELETE'; accept?: string; body?: object }

/** These reach the user as they stand, and translated where they equal one of the client's own texts. */
const REFUSALS = {
  signedOut: ['forge_signed_out', 'The code forge refused the sign-in. Run gh auth login, then try again.'],
  limited: [
    'forge_rate_limited',
    'The code forge allows no more requests for now. Try again in a few minutes.',
  ],
  /** Nobody knows whether the forge did what it was asked. */
  unreachable: [
    'forge_unreachable',
    "The code forge can't be reached. Check your connection, then try again.",
  ],
  timedOut: ['forge_timeout', 'The code forge took too long to answer. Try again.'],
  unreadable: [
    'forge_response_invalid',
    "The code forge sent an answer that can't be read. Try again later.",
  ],
  refused: ['forge_request_failed', 'The code forge refused the request. Try again later.'],
} as const

export function forgeRefusal(kind: keyof typeof REFUSALS): HostError {
  const [code, message] = REFUSALS[kind]
  return new HostError(422, code, message)
}

export const isForgeRefusal = (error: unknown, ...kinds: (keyof typeof REFUSALS)[]): boolean =>
  error instanceof HostError && kinds.some((kind) => REFUSALS[kind][0] === error.code)

/** Asks through the user's `gh`, which signs in, and knows the forge's address and the way there. */
export function callForge(program: string, env: Record<string, string>): ForgeCall {
  return {
    async query(query, variables, schema) {
      const { body } = await run(['graphql', '--input', '-'], JSON.stringify({ query, variables }))
      const parsed = AnswerSchema.safeParse(parseJson(body))
      if (!parsed.success) throw forgeRefusal('unreadable')
      const { errors = [], data } = parsed.data
      const [error] = errors
      if (error?.type === 'RATE_LIMITED') throw forgeRefusal('limited')
      if (error) throw new HostError(422, REFUSALS.refused[0], error.message)
      const checked = schema.safeParse(data)
      if (!checked.success) throw forgeRefusal('unreadable')
      return checked.data
    },

    async rest(path, { method = 'GET', accept = 'application/vnd.github+json', body } = {}) {
      const options = ['--method', method, '--header', `Accept: ${accept}`, ...(body ? ['--input', '-'] : [])]
      const answer = await run([path, ...options], body && JSON.stringify(body))
      if (answer.status < 300) return answer.body
      const message = MessageSchema.safeParse(parseJson(answer.body)).data?.message
      throw new HostError(422, `forge_http_${answer.status}`, message ?? REFUSALS.refused[1])
    },
  }

  async function run(args: string[], input?: string) {
    const { exitCode, output } = await runGh(program, ['api', '--include', ...args], env, input)
    if (exitCode === SIGNED_OUT) throw forgeRefusal('signedOut')
    const [, status, headers = '', body = ''] = /^HTTP\/\S+ (\d+)(.*?)\r?\n\r?\n(.*)$/s.exec(output) ?? []
    if (!status) throw forgeRefusal('unreachable')
    if (status === '401') throw forgeRefusal('signedOut')
    const isLimited =
      status === '429' || (status === '403' && /^(x-ratelimit-remaining: 0|retry-after:)/im.test(headers))
    if (isLimited) throw forgeRefusal('limited')
    return { status: Number(status), body }
  }
}

/** The exit code of `gh` when nobody is signed in to the host. */
const SIGNED_OUT = 4

const MessageSchema = z.object({ message: z.string() })
const AnswerSchema = z.object({
  data: z.unknown().optional(),
  errors: z.array(z.object({ message: z.string(), type: z.string().optional() })).optional(),
})
