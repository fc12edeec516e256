import * as z from 'zod'
import { parseJson } from '../../../renderer/contracts/helpers/parseJson.ts'
import { HostError } from '../../http/hostError.ts'
import { forgeRefusal } from '../callForge.ts'
import type { ForgeReach } from '../reachForge.ts'
import type { SeenPullRequest } from './planWatch.ts'

const PermissionSchema = z.object({ permission: z.string() })

/** Each look would ask again. Rights come and go, though. */
const ASK_AGAIN_MS = 10 * 60_000
const known = new Map<string, { mayWrite: boolean; askedAt: number }>()

/** Members of an organisation and invited collaborators may have no right but to read. */
export async function hearWriters(forge: ForgeReach, seen: SeenPullRequest): Promise<SeenPullRequest> {
  const { details, threads, viewer } = seen
  const said = [...details.comments, ...details.reviews, ...threads.flatMap(({ comments }) => comments)]
  const byMembers = said.filter(({ author, isByMember }) => isByMember && author.login !== viewer)
  const people = new Set(byMembers.filter(({ author }) => !author.isBot).map(({ author }) => author.login))
  const rights = new Map(
    await Promise.all([...people].map(async (login) => [login, await mayWrite(forge, login)] as const)),
  )
  for (const one of byMembers) one.isByMember = rights.get(one.author.login) ?? false
  return seen
}

async function mayWrite({ account, repository, rest }: ForgeReach, login: string): Promise<boolean> {
  const key = JSON.stringify([account.host, repository, login])
  const last = known.get(key)
  if (last && Date.now() - last.askedAt < ASK_AGAIN_MS) return last.mayWrite
  const answer = await rest(`repos/${repository}/collaborators/${encodeURIComponent(login)}/permission`).then(
    (body) => {
      const { data } = PermissionSchema.safeParse(parseJson(body))
      if (!data) throw forgeRefusal('unreadable')
      return data.permission === 'admin' || data.permission === 'write'
    },
    (error: unknown) => {
      const code = error instanceof HostError ? error.code : ''
      // Only who may write is told. Others push to a fork of their own, and would hear of no reviewer at all.
      if (code === 'forge_http_403') return true
      if (code === 'forge_http_404') return false
      throw error
    },
  )
  known.set(key, { mayWrite: answer, askedAt: Date.now() })
  return answer
}
