/*
 * Lets clients request a review guide for a pull request and poll for its state. A request starts
 * one background run per pull request, which reads the diff, asks the agent and stores the parsed
 * guide. Whether a run is active or has failed is kept only in memory, while finished guides are
 * in the host's store. Both use the same name as their key.
 */
import { sha256Hex } from '../../../renderer/contracts/helpers/sha256.ts'
import type { ProcedurePayload } from '../../../renderer/contracts/procedures/catalogue.ts'
import type {
  PrReviewGuide,
  PrReviewGuideRecord,
} from '../../../renderer/contracts/records/git/reviewGuide.ts'
import type { AgentRegistry } from '../../agents/agentRegistry.ts'
import { askOnce } from '../../agents/askOnce.ts'
import { withFolderChecks } from '../../files/knownFolders.ts'
import type { HostContext } from '../../hostContext.ts'
import { procedure, type Procedure } from '../../http/procedure.ts'
import { requireRoomFor } from '../../settings/requireRoomFor.ts'
import { readHostValue, writeHostValue } from '../../store/hostValues.ts'
import { readDiff } from '../pullRequests/readDiff.ts'
import { readDetails } from '../pullRequests/readPullRequest.ts'
import { type ForgeReach, reachForge } from '../reachForge.ts'
import { guidePrompt, readGuide } from './guideText.ts'

/**
 * `headSha` tells whether the guide is stale, and `diffHash` identifies the diff that its excerpts
 * were read from.
 */
type Stored = { guide: PrReviewGuide; headSha: string; diffHash: string }

/** An agent needs minutes to read a large change. */
const LIMIT_MS = 5 * 60_000

/**
 * Procedures for review guides of pull requests. Agents write the guides in the background, while
 * clients poll for the result.
 */
export function createReviewGuideProcedures(
  host: HostContext,
  agents: AgentRegistry,
): { procedures: Procedure[]; close(): void } {
  const { store, log } = host
  // Shared by all runs, so that `close` stops every agent at once.
  const closing = new AbortController()
  const writing = new Set<string>()
  const failed = new Set<string>()

  // The account's login isn't part of the name, so accounts on the same host share a guide.
  const nameOf = ({ repository, account }: ForgeReach, number: number) =>
    `review-guide:${JSON.stringify([account.host, repository, number])}`

  // An earlier guide is returned even while a new one is being written or after that has failed.
  // `ready` only means that neither is the case, so there may be no guide yet.
  function recordOf(name: string, headSha: string): PrReviewGuideRecord {
    const stored = readHostValue<Stored>(store, name)
    return {
      status: writing.has(name) ? 'generating' : failed.has(name) ? 'failed' : 'ready',
      stale: stored !== undefined && stored.headSha !== headSha,
      ...(stored && { guide: stored.guide, diffHash: stored.diffHash }),
    }
  }

  async function write(
    forge: ForgeReach,
    { prNumber, agentKind, selection, language, instructions }: ProcedurePayload<'forgeWritePrReviewGuide'>,
    headSha: string,
  ): Promise<void> {
    const [{ details }, diff] = await Promise.all([readDetails(forge, prNumber), readDiff(forge, prNumber)])
    const answer = await askOnce({
      definition: agents.require(agentKind, selection),
      config: selection,
      prompt: guidePrompt({ details, diff, language, instructions }),
      host,
      signal: closing.signal,
      limitMs: LIMIT_MS,
    })
    // `headSha` was read before the diff. If a commit arrives in between, the guide counts as
    // stale rather than as current. If `readGuide` throws, nothing is written and the earlier
    // guide remains.
    const stored: Stored = { guide: readGuide(answer, diff), headSha, diffHash: sha256Hex(diff) }
    writeHostValue(store, nameOf(forge, prNumber), stored)
  }

  const procedures = withFolderChecks(host, [
    procedure('forgeGetPrReviewGuide', async (request) => {
      const forge = await reachForge(host, request)
      const { pr } = await readDetails(forge, request.prNumber)
      return recordOf(nameOf(forge, request.prNumber), pr.headSha)
    }),
    procedure('forgeWritePrReviewGuide', async (request) => {
      const forge = await reachForge(host, request)
      const name = nameOf(forge, request.prNumber)
      const { pr } = await readDetails(forge, request.prNumber)
      // While a guide is being written, another request starts nothing and just gets the current
      // state. There is no `await` between this check and `writing.add`, so two simultaneous
      // requests can't both start an agent.
      if (!writing.has(name)) {
        // Check that the agent exists before starting in the background, so that the user sees the error.
        agents.require(request.agentKind)
        requireRoomFor(host, 'maxActiveGenerationHelpers', writing.size)
        writing.add(name)
        failed.delete(name)
        // Not awaited: the answer below already says `generating`.
        write(forge, request, pr.headSha)
          .catch((error: unknown) => {
            // Added before `finally` removes the name from `writing`, so that a poll never sees
            // `ready` between the two.
            failed.add(name)
            // The error may end with the agent's output, which may contain secrets, so log only the first
            // line.
            log('forge', `No review guide: ${String(error).split('\n')[0]}`)
          })
          .finally(() => writing.delete(name))
      }
      return recordOf(name, pr.headSha)
    }),
  ])
  return { procedures, close: () => closing.abort() }
}
