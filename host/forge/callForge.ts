import * as z from 'zod'
import { parseJson } from '../../renderer/contracts/helpers/parseJson.ts'
import { HostError } from '../http/hostError.ts'
import { runGh } from './gh.ts'

export type ForgeCall = {
  /** Sends a GraphQL query or mutation, and validates the answer. */
  query<Data>(query: string, variables: object, schema: z.ZodType<Data>): Promise<Data>
  /** Sends a REST request for a path such as `repos/<owner>/<name>/…`, and returns the raw body. */
  rest(path: string, options?: RestOptions): Promise<string>
}

type RestOptions = { method?: 'GET' | 'POST' | 'PUT' | 'DELETE'; accept?: string; body?: object }

/**
 * The code and the message of each error. Clients find a message's translation by its English wording, so a
 * new wording needs new translations.
 */
const REFUSALS = {
  signedOut: ['forge_signed_out', 'The code forge refused the sign-in. Run gh auth login, then try again.'],
  limited: [
    'forge_rate_limited',
    'The code forge allows no more requests for now. Try again in a few minutes.',
  ],
  /** The forge may or may not have processed the request. */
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

const HIDDEN = 'forge_repository_hidden'

const repositoryHidden = () =>
  new HostError(
    422,
    HIDDEN,
    "The code forge doesn't know this repository, or your account can't see it. Run gh auth login for one that can, then try again.",
  )

/**
 * Whether the account may be unable to see the repository. For REST requests, this isn't certain: the forge
 * also answers 404 if only something in the repository is missing, such as a file.
 */
export const mayBeHidden = (error: unknown): boolean =>
  error instanceof HostError && [HIDDEN, 'forge_http_404'].includes(error.code)

/** Sends requests through the user's `gh`, which handles the sign-in, the forge's address and proxies. */
export function callForge(program: string, env: Record<string, string>, isBackground = false): ForgeCall {
  return {
    async query(query, variables, schema) {
      const answer = await run(['graphql', '--input', '-'], JSON.stringify({ query, variables }))
      // After a gateway timeout, the forge may still have processed the request.
      if (answer.status >= 500) throw forgeRefusal('unreachable')
      if (answer.status >= 300) throw refusalOf(answer)
      const parsed = AnswerSchema.safeParse(parseJson(answer.body))
      if (!parsed.success) throw forgeRefusal(answer.succeeded ? 'unreadable' : 'unreachable')
      const { errors = [], data } = parsed.data
      const [error] = errors
      if (error && (error.type?.startsWith('RATE_LIMIT') || LIMITED.test(error.message)))
        throw forgeRefusal('limited')
      const checked = schema.safeParse(data)
      // If the token may not read some fields, such as checks, the forge leaves these out and returns the
      // rest. That is enough for queries.
      const isReadInPart =
        checked.success && !query.startsWith('mutation') && errors.every(({ type }) => type === 'FORBIDDEN')
      if (error?.type === 'NOT_FOUND' && error.path?.join() === 'repository') throw repositoryHidden()
      if (error && !isReadInPart) throw new HostError(422, REFUSALS.refused[0], error.message)
      if (!checked.success) throw forgeRefusal('unreadable')
      return checked.data
    },

    async rest(path, { method = 'GET', accept = 'application/vnd.github+json', body } = {}) {
      const options = ['--method', method, '--header', `Accept: ${accept}`, ...(body ? ['--input', '-'] : [])]
      const answer = await run([path, ...options], body && JSON.stringify(body))
      if (answer.status >= 300) throw refusalOf(answer)
      // The connection broke during the answer, so the body is incomplete.
      if (!answer.succeeded) throw forgeRefusal('unreachable')
      return answer.body
    },
  }

  async function run(args: string[], input?: string) {
    const { exitCode, output, succeeded } = await runGh(program, ['api', '--include', ...args], env, {
      input,
      isBackground,
    })
    if (exitCode === SIGNED_OUT) throw forgeRefusal('signedOut')
    const [, status, headers = '', body = ''] = /^HTTP\/\S+ (\d+)(.*?)\r?\n\r?\n(.*)$/s.exec(output) ?? []
    if (!status) throw forgeRefusal('unreachable')
    if (status === '401') throw forgeRefusal('signedOut')
    const isLimited =
      status === '429' ||
      (status === '403' && (/^(x-ratelimit-remaining: 0|retry-after:)/im.test(headers) || LIMITED.test(body)))
    if (isLimited) throw forgeRefusal('limited')
    return { status: Number(status), body, succeeded }
  }
}

/** Secondary rate limits have no header, so the message must be matched. */
const LIMITED = /\b(API|secondary) rate limit\b/i

function refusalOf({ status, body }: { status: number; body: string }): HostError {
  const message = MessageSchema.safeParse(parseJson(body)).data?.message
  return new HostError(422, `forge_http_${status}`, message ?? REFUSALS.refused[1])
}

/** The exit code of `gh` when no account is signed in to the host. */
const SIGNED_OUT = 4

const MessageSchema = z.object({ message: z.string() })
const ErrorSchema = z.object({
  message: z.string(),
  type: z.string().optional(),
  path: z.array(z.union([z.string(), z.number()])).optional(),
})
const AnswerSchema = z.object({
  data: z.unknown().optional(),
  errors: z.array(ErrorSchema).optional(),
})
