/*
 * Has a script create a copy of an Ollama model with another context length, and turns the result
 * into a promise. `createContextAliasOn` derives the name and checks that the host can be reached,
 * `createOllamaContextAlias` adds the time limit, and `startOllamaContextAlias` runs the script
 * and interprets its output. Every failure that these steps recognize becomes a
 * `ContextAliasError`, whose reason selects the translated message.
 */
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { t } from '../../../frame/text/t.ts'
import type { AgentHostAdapter } from '../host/createAgentHostAdapter.ts'
import { type AliasResult, createContextAliasOutputTracker, readAliasResult } from './ollamaOutput.ts'
import { contextAliasName } from './ollamaRules.ts'
import { type ContextAlias, buildOllamaContextAliasScript } from './ollamaScripts.ts'
import {
  type OllamaPlace,
  type OllamaRun,
  whyOllamaIsOutOfReach,
  runOllamaScript,
} from './runOllamaScript.ts'

/**
 * Adds the failures that the script can't report itself to those that it prints.
 */
type FailureReason = Exclude<AliasResult, 'success'> | 'terminal-unavailable' | 'timeout' | 'unknown'

type AliasRequest = ContextAlias & OllamaPlace
type AliasOutcome =
  | { status: 'success'; alias: string }
  | { status: 'failed'; reason: FailureReason; exitCode: number; detail?: string | undefined }

/**
 * The time limit for the script that creates the copy of a model. Longer than all timeouts within the script
 * together.
 */
const TIME_LIMIT_MS = 210_000
/**
 * In characters, counted from the end of the output.
 */
const DETAIL_LENGTH = 1000

export class ContextAliasError extends Error {
  override name = 'ContextAliasError'
  readonly reason: FailureReason
  readonly baseModel: string
  readonly contextLength: number
  readonly detail: string | undefined

  /**
   * The message is translated here, once. Code that has to tell failures apart should use
   * `reason`, because the text depends on the language.
   */
  constructor(reason: FailureReason, { baseModel, contextLength }: ContextAlias, detail?: string) {
    super(describeFailure(reason, baseModel))
    this.reason = reason
    this.baseModel = baseModel
    this.contextLength = contextLength
    this.detail = detail
  }
}

/** Creates a copy of an Ollama model with the given context length on the host, and returns its name. */
export async function createContextAliasOn(
  host: AgentHostAdapter,
  baseModel: string,
  contextLength: number,
): Promise<string> {
  // `demo` with 8192 gets a name that starts with `demo:latest` and ends in `ctx8192`, while
  // `demo:7b` keeps its own tag.
  const alias = { baseModel, contextLength, alias: contextAliasName(baseModel, contextLength) }
  // False if Ollama is out of reach, and undefined if the host has no project, so the check below
  // covers both.
  const project = !whyOllamaIsOutOfReach(host) && host.machineProject
  if (!project) throw new ContextAliasError('terminal-unavailable', alias)
  return createOllamaContextAlias({ ...alias, project, remoteServerId: host.connectionKey })
}

export function createOllamaContextAlias(request: AliasRequest & { timeoutMs?: number }): Promise<string> {
  return new Promise((resolve, reject) => {
    const run = startOllamaContextAlias(request, (outcome) => {
      clearTimeout(timer)
      if (outcome.status === 'success') resolve(outcome.alias)
      else reject(new ContextAliasError(outcome.reason, request, outcome.detail))
    })
    // Rejects without waiting for the cancellation, whose own failure is ignored. If the script
    // still completes later, that changes nothing, because a promise settles only once.
    const timer = setTimeout(() => {
      ignoreFailure(run.cancel())
      reject(new ContextAliasError('timeout', request, t('Timed out waiting for the selected host.')))
    }, request.timeoutMs ?? TIME_LIMIT_MS)
  })
}

function startOllamaContextAlias(
  request: AliasRequest,
  onComplete: (outcome: AliasOutcome) => void,
): OllamaRun {
  const tracker = createContextAliasOutputTracker()
  return runOllamaScript(request, {
    name: 'ollama-context',
    text: buildOllamaContextAliasScript(request, request.project.location.kind),
    tracker,
    onComplete({ isSuccess, exitCode, startError }) {
      const result = readAliasResult(tracker.current())
      // Needs both a successful run and the printed success marker. The marker alone isn't enough:
      // with a failed run, it's reported as `unknown` below.
      if (isSuccess && result === 'success') return onComplete({ status: 'success', alias: request.alias })
      const printed = result === undefined || result === 'success' ? 'unknown' : result
      // An error at the start takes precedence over the output. Output that is empty after
      // trimming becomes undefined, so `detail` is never an empty text.
      const detail = startError ?? (tracker.current().trim().slice(-DETAIL_LENGTH) || undefined)
      onComplete({
        status: 'failed',
        reason: startError === undefined ? printed : 'terminal-unavailable',
        exitCode,
        detail,
      })
    },
  })
}

/**
 * Maps each reason to a text for the user. `create-failed` and `unknown` share one, so only
 * `reason` and `detail` tell them apart.
 */
function describeFailure(reason: FailureReason, model: string): string {
  switch (reason) {
    case 'terminal-unavailable':
      return t('Setting a context length needs a terminal on that machine, but none could be opened.')
    case 'timeout':
      return t('Timed out waiting for the selected host.')
    case 'unreachable':
      return t("Ollama isn't responding on that machine. Start it, then try again.")
    case 'source-missing':
      return t("Ollama doesn't have {model}. Download it first.", { model })
    case 'source-unsupported':
      return t("{model} runs in the cloud or doesn't generate text, so its context length can't be set.", {
        model,
      })
    case 'alias-collision':
      return t(
        'Another Ollama model already has the name that this copy of {model} needs. Remove it, or choose another length.',
        { model },
      )
    case 'create-failed':
    case 'unknown':
      return t("Ollama couldn't set that context length for {model}.", { model })
    default:
      // Makes type checking fail if a new reason is added without a message.
      return reason satisfies never
  }
}
