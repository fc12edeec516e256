import * as z from 'zod'
import { parseJson } from '../../../renderer/contracts/helpers/parseJson.ts'
import { HostError } from '../../http/hostError.ts'
import { forgeRefusal, isForgeRefusal } from '../callForge.ts'
import type { ForgeReach } from '../reachForge.ts'
import type { SeenPullRequest } from './planWatch.ts'

const PermissionSchema = z.object({ permission: z.string() })

/**
 * How long to cache whether a commenter may push to the repository. Each check of a watched pull request would
 * otherwise ask GitHub again. Not for longer, since permissions change.
 */
const ASK_AGAIN_MS = 10 * 60_000
const known = new Map<string, { mayWrite: boolean | undefined; askedAt: number }>()

/**
 * Keeps `isByMember` only for people who may push. Members of an organisation and invited
 * collaborators may have read access only.
 */
export async function restrictMembersToWriters(
  forge: ForgeReach,
  seen: SeenPullRequest,
): Promise<SeenPullRequest> {
  const { pr, details, threads, viewer } = seen
  const said = [...details.comments, ...details.reviews, ...threads.flatMap(({ comments }) => comments)]
  const byMembers = said.filter(({ author, isByMember }) => isByMember && author.login !== viewer)
  const people = new Set(byMembers.filter(({ author }) => !author.isBot).map(({ author }) => author.login))
  const rights = new Map(
    await Promise.all([...people].map(async (login) => [login, await readRight(forge, login)] as const)),
  )
  // The forge only shows who may push if the user's own account may push. An account that works with a fork
  // can only see this for reviewers. All other members are then trusted, because their comments would
  // otherwise always be ignored.
  const isTold = [...rights.values()].every((mayWrite) => mayWrite !== undefined)
  const reviewers = isTold ? undefined : await readReviewers(forge, pr.number)
  for (const one of byMembers) {
    const { login } = one.author
    one.isByMember = rights.has(login) && (rights.get(login) ?? reviewers?.get(login) ?? true)
  }
  return seen
}

/** Whether the person may push, or undefined if GitHub doesn't reveal that to the user's account. */
async function readRight(
  { account, repository, rest }: ForgeReach,
  login: string,
): Promise<boolean | undefined> {
  const key = JSON.stringify([account.host, repository, login])
  const last = known.get(key)
  if (last && Date.now() - last.askedAt < ASK_AGAIN_MS) return last.mayWrite
  const mayWrite = await rest(
    `repos/${repository}/collaborators/${encodeURIComponent(login)}/permission`,
  ).then(
    (body) => {
      const { data } = PermissionSchema.safeParse(parseJson(body))
      if (!data) throw forgeRefusal('unreadable')
      return data.permission === 'admin' || data.permission === 'write'
    },
    (error: unknown) => {
      const code = error instanceof HostError ? error.code : ''
      if (code === 'forge_http_403') return undefined
      if (code === 'forge_http_404') return false
      throw error
    },
  )
  known.set(key, { mayWrite, askedAt: Date.now() })
  return mayWrite
}

const REVIEWERS = `query($owner: String!, $name: String!, $number: Int!) {
  repository(owner: $owner, name: $name) { pullRequest(number: $number) {
    reviews(last: 100) { nodes { author { login } authorCanPushToRepository } }
  } }
}`
const ReviewersSchema = z.object({
  repository: z.object({
    pullRequest: z.object({
      reviews: z.object({
        nodes: z.array(
          z.object({
            author: z.object({ login: z.string() }).nullable(),
            authorCanPushToRepository: z.boolean(),
          }),
        ),
      }),
    }),
  }),
})

async function readReviewers({ owner, name, query }: ForgeReach, number: number) {
  const answer = await query(REVIEWERS, { owner, name, number }, ReviewersSchema).catch((error: unknown) => {
    // Older GitHub Enterprise servers don't know the field `authorCanPushToRepository`.
    if (isForgeRefusal(error, 'refused')) return undefined
    throw error
  })
  const reviews = answer?.repository.pullRequest.reviews.nodes ?? []
  return new Map(
    reviews.map(({ author, authorCanPushToRepository }) => [author?.login ?? '', authorCanPushToRepository]),
  )
}
