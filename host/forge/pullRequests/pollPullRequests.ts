import { hostname } from 'node:os'
import type { ProcedurePayload, ProcedureResult } from '../../../renderer/contracts/procedures/catalogue.ts'
import { locationHostPath } from '../../../renderer/contracts/records/projects/location.ts'
import type { HostContext } from '../../hostContext.ts'
import { HostError } from '../../http/hostError.ts'
import { isForgeRefusal } from '../callForge.ts'
import { readPushedNames } from '../pushedNames.ts'
import { reachForge } from '../reachForge.ts'
import { leaveOutNamesakes } from './leaveOutNamesakes.ts'
import { byBranch, findForBranch, isOpen, listPullRequests } from './listPullRequests.ts'

type Poll = ProcedurePayload<'ghPollPullRequests'>
type Problem = { kind: string; executionHost: string }

/**
 * Clients keep polling. After an error that will probably last, the host stops asking the forge for a while.
 */
const PAUSE_MS = 2 * 60_000

export function createPollPullRequests(host: HostContext) {
  const paused = new Map<string, { until: number; problem: Problem }>()

  return async function poll(request: Poll): Promise<ProcedureResult<'ghPollPullRequests'>> {
    const { projectLocation, branch, state, retry } = request
    const folder = locationHostPath(projectLocation)
    const pause = paused.get(folder)
    if (pause && !retry && Date.now() < pause.until) return blocked(pause.problem)
    try {
      const forge = await reachForge(host, { projectLocation, branch }, true)
      // Unless the client only wants open pull requests, include merged ones, which worktrees still show.
      const states = state === 'open' ? (['OPEN'] as const) : undefined
      if (branch) {
        const { pr, listed } = await findForBranch(forge, branch)
        paused.delete(folder)
        return { status: 'ready', prs: pr ? { [branch]: pr } : {}, pullRequests: listed }
      }
      const [{ listed }, names] = await Promise.all([
        listPullRequests(forge, { states: states && [...states], isPoll: true }),
        readPushedNames(folder),
      ])
      paused.delete(folder)
      const prs = Object.entries(byBranch(await leaveOutNamesakes(folder, listed), names))
      // In a fork, a closed pull request may hide an open one in the original repository. So leave out the
      // closed ones, and let clients ask for these branches separately.
      const isFork = prs.some(([, pr]) => !isOpen(pr)) && (await forge.findParent().catch(() => undefined))
      const sure = isFork ? prs.filter(([, pr]) => isOpen(pr)) : prs
      return { status: 'ready', prs: Object.fromEntries(sure), pullRequests: listed }
    } catch (error) {
      const kind = problemOf(error)
      if (!kind) throw error
      const problem = { kind, executionHost: hostname() }
      paused.set(folder, { until: Date.now() + PAUSE_MS, problem })
      return blocked(problem)
    }
  }
}

const blocked = (problem: Problem) => ({ status: 'blocked' as const, prs: {}, pullRequests: [], problem })

function problemOf(error: unknown): string | undefined {
  if (isForgeRefusal(error, 'signedOut')) return 'authentication'
  if (isForgeRefusal(error, 'limited')) return 'rate-limit'
  if (isForgeRefusal(error, 'unreachable', 'timedOut')) return 'connection'
  return error instanceof HostError && error.code === 'gh_missing' ? 'missing-tool' : undefined
}
