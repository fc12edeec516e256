import { actionsRoutes } from './actionsRoutes.ts'
import type { ForgeRepository } from './repository.ts'

export type RestRequest = {
  /** The groups that the path's pattern has captured. */
  parts: string[]
  query: URLSearchParams
  /** Empty if there is no body. */
  body: Record<string, unknown>
  accept: string
}

/** Text is sent as it is, anything else as JSON. Without a body, the status is 204. */
export type RestAnswer = { status?: number; body?: unknown }

export type RestRoute = {
  method: 'GET' | 'POST' | 'PUT' | 'DELETE'
  /** Matches the path after `repos/<owner>/<name>/`. */
  path: RegExp
  answer(repository: ForgeRepository, request: RestRequest): RestAnswer
}

const notFound: RestAnswer = { status: 404, body: { message: 'Not Found' } }

/** The forge shows no diff with more lines. */
const MAX_DIFF_LINES = 20_000

/**
 * Requests that use the REST API instead of GraphQL. No schema checks these answers, so copy them from the
 * forge's reference.
 */
export const restRoutes: RestRoute[] = [
  ...actionsRoutes,
  {
    method: 'GET',
    path: /^branches\/([^/]+)$/,
    /**
     * Finds a renamed branch by its former name, too. The real forge redirects to the new name, and the host
     * relies on that.
     */
    answer({ resolve, formerBranches }, { parts: [asked] }) {
      const name = formerBranches.get(asked!) ?? asked!
      const sha = resolve(`refs/heads/${name}`)
      return sha ? { body: { name, commit: { sha } } } : notFound
    },
  },
  {
    method: 'GET',
    path: /^pulls\/(\d+)$/,
    answer(repository, { parts: [number], accept }) {
      const pullRequest = repository.pullRequests.find((one) => one.number === Number(number))
      if (!pullRequest) return notFound
      if (!accept.includes('diff'))
        return {
          body: {
            number: pullRequest.number,
            state: pullRequest.state === 'OPEN' ? 'open' : 'closed',
            base: { ref: pullRequest.base, sha: pullRequest.baseOid },
          },
        }
      const diff = repository.git('diff', repository.mergeBase(pullRequest), pullRequest.headOid)
      if (diff.split('\n').length <= MAX_DIFF_LINES) return { body: diff }
      const message = `Sorry, the diff exceeded the maximum number of lines (${MAX_DIFF_LINES})`
      return {
        status: 406,
        body: { message, errors: [{ resource: 'PullRequest', field: 'diff', code: 'too_large' }] },
      }
    },
  },
  {
    method: 'GET',
    path: /^collaborators\/([^/]+)\/permission$/,
    answer: ({ readers, viewer }, { parts: [login] }) =>
      readers.includes(viewer)
        ? { status: 403, body: { message: 'Must have push access to view collaborator permission.' } }
        : { body: { permission: readers.includes(login!) ? 'read' : 'write' } },
  },
  {
    method: 'GET',
    path: /^commits\/([0-9a-f]+)$/,
    answer(repository, { parts: [oid], accept }) {
      if (!repository.resolve(oid!) || !accept.includes('diff')) return notFound
      return { body: repository.git('show', '--format=', oid!) }
    },
  },
]
