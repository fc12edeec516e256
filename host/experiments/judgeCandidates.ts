/*
 * Captures the candidates' work, leaves out threads that were cut short, and turns the rest into
 * numbered texts for one question to an agent. Depending on the mode, a text is the candidate's
 * diff against its base or the response that came with the request. The answer becomes a verdict,
 * returned together with the hash of the capture. Progress events go out for each text, then once
 * more before the agent is asked.
 */
import type { ProcedurePayload, ProcedureResult } from '../../renderer/contracts/procedures/catalogue.ts'
import { isCutShort } from '../../renderer/contracts/records/threads/thread.ts'
import type { JudgeProgress } from '../../renderer/contracts/records/automation/experiment.ts'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import type { AgentDefinition } from '../agents/agentTable.ts'
import { askOnce } from '../agents/askOnce.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { type CapturedCandidate, captureCandidates, countChanges, readPatch } from './captureCandidates.ts'
import { type Solution, judgeQuestion, readVerdict } from './judgeQuestion.ts'

type Request = ProcedurePayload<'judgeExperimentSnapshot'>
type Report = (progress: JudgeProgress) => void

/** The length of all solutions together in the judge's prompt. Each gets an equal share. */
const MAX_MATERIAL_LENGTH = 300_000
const LIMIT_MS = 10 * 60_000

/**
 * Lets an agent without tools choose the best of several solutions to the same task, and reports the progress
 * to clients.
 */
export async function judgeCandidates(
  host: HostContext,
  definition: AgentDefinition,
  request: Request,
  signal: AbortSignal,
): Promise<ProcedureResult<'judgeExperimentSnapshot'>> {
  const { catalog, events } = host
  const { experimentId, baseCommit, candidates, mode, model = '', effort, fast } = request
  const report: Report = (progress) =>
    events.publish({ type: 'experiment-judge-progress', experimentId, progress })
  const { hash, captured } = await captureCandidates(
    locationHostPath(request.projectLocation),
    baseCommit,
    candidates,
  )
  // Leave out unfinished candidates: half a solution can look simpler than a whole one.
  const isWhole = ({ threadId }: { threadId: string }) => !isCutShort(catalog.thread(threadId))
  const whole = captured.filter(isWhole)
  // Stop here before any diff is read or any progress is reported.
  if (whole.length < 2) throw tooFew()
  const solutions =
    mode === 'changes'
      ? await changesOf(request, whole, report)
      : responsesOf(request, report).filter(isWhole)
  // Count again, because responses can be fewer than the captured candidates: empty ones, those of
  // threads outside the request and those of unfinished threads are dropped.
  if (solutions.length < 2) throw tooFew()

  // The steps above don't receive the signal, so a cancellation during them takes effect here,
  // before an agent is asked.
  signal.throwIfAborted()
  report({ kind: 'judging' })
  const prompt = judgeQuestion(request.prompt, solutions, mode)
  const config = { model, effort, fast }
  const answer = await askOnce({ definition, config, prompt, host, signal, limitMs: LIMIT_MS })
  return { ...readVerdict(answer, solutions), hash }
}

const tooFew = () => {
  const sentence =
    'Judging needs at least two candidates that have finished. Let the others continue, or crown one yourself.'
  return new HostError(422, 'too_few_candidates', sentence)
}

/**
 * Reads the diffs one candidate after another. One candidate without changes still takes part, but
 * if none changed a file, this throws instead of asking an agent.
 */
async function changesOf(request: Request, captured: readonly CapturedCandidate[], report: Report) {
  const folder = locationHostPath(request.projectLocation)
  const solutions: Solution[] = []
  let changedFiles = 0
  for (const { threadId, tree, base } of captured) {
    const counts = await countChanges(folder, base, tree)
    // Only finished candidates share the limit: with three of them, each patch gets 100,000.
    const { patch, omittedFiles } = await readPatch(folder, base, tree, MAX_MATERIAL_LENGTH / captured.length)
    report({ kind: 'captured', threadId, ...counts, ...(omittedFiles > 0 && { omittedFiles }) })
    changedFiles += counts.files
    const note = omittedFiles > 0 ? `[${omittedFiles} more changed files are too large to show]` : ''
    // The placeholder appears only if both patch and note are empty, since + binds tighter than
    // ||. A candidate whose files were all too large thus shows the note, not "[no changes]".
    solutions.push({ number: numberOf(request, threadId), threadId, text: patch + note || '[no changes]' })
  }
  if (changedFiles > 0) return solutions
  throw new HostError(422, 'nothing_to_judge', 'No candidate changed anything, so there is nothing to judge.')
}

function responsesOf(request: Request, report: Report): Solution[] {
  // A number of 0 means that the request has no such candidate. Filtering comes before the limit
  // is divided, so dropped responses take no share.
  const responses = (request.responses ?? []).filter(
    ({ threadId, response }) => response !== '' && numberOf(request, threadId) > 0,
  )
  return responses.map(({ threadId, response }) => {
    report({ kind: 'captured-response', threadId, characters: response.length })
    // Keep the end of a conversation, which contains its result.
    const text = response.slice(-Math.floor(MAX_MATERIAL_LENGTH / responses.length))
    return { number: numberOf(request, threadId), threadId, text }
  })
}

/**
 * Returns the number that the user sees for a candidate. It stays the same when an earlier candidate drops
 * out.
 */
const numberOf = ({ candidates }: Request, threadId: string) =>
  candidates.findIndex((candidate) => candidate.threadId === threadId) + 1
