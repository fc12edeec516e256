/*
 * Holds the state of a model download for a settings form: the typed name, the progress and the
 * phase of the run. Starting builds the pull script and runs it in a hidden shell, whose output is
 * read again after each chunk to update the progress. When the script ends, its result sets the
 * phase, and a success also asks the host to detect its agents again. The handle of the latest run
 * is kept in a ref, for cancelling and for unmounting.
 */
import { useEffect, useRef, useState } from 'react'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { t } from '../../../frame/text/t.ts'
import type { AgentHostAdapter } from '../host/createAgentHostAdapter.ts'
import { type PullProgress, createPullOutputTracker, readPullProgress } from './ollamaOutput.ts'
import { isOllamaModelName, normalizeOllamaTag } from './ollamaRules.ts'
import { buildOllamaPullScript } from './ollamaScripts.ts'
import {
  type OllamaPlace,
  type OllamaRun,
  whyOllamaIsOutOfReach,
  runOllamaScript,
} from './runOllamaScript.ts'

export type OllamaPullRun = {
  phase: 'running' | 'cancelling' | 'success' | 'failed' | 'cancelled'
  /**
   * Kept apart from the input, which may change while the download runs.
   */
  tag: string
  error?: string | undefined
  /**
   * The download itself succeeded, but the agents couldn't be detected again afterwards.
   */
  inventoryRefreshFailed?: boolean
}
export type OllamaPull = ReturnType<typeof useOllamaPull>

const NO_PROGRESS: PullProgress = { output: '' }

/** Downloads a model into the host's Ollama. Cancelled when the component unmounts. */
export function useOllamaPull(host: AgentHostAdapter) {
  const [tagInput, setTagInput] = useState('')
  const [progress, setProgress] = useState(NO_PROGRESS)
  const [run, setRun] = useState<OllamaPullRun>()
  const live = useRef<OllamaRun>(undefined)
  // The ref is read at unmount, so this cancels the latest run. For a completed run `cancel` does
  // nothing.
  useEffect(() => () => live.current && ignoreFailure(live.current.cancel()), [])

  const tag = normalizeOllamaTag(tagInput)
  const unavailableReason = whyOllamaIsOutOfReach(host)
  // A success isn't in this list, so no further download starts until the component is mounted
  // anew.
  const mayStart = !run || run.phase === 'failed' || run.phase === 'cancelled'
  const canDownload = !unavailableReason && isOllamaModelName(tag) && mayStart

  function startDownload() {
    const { machineProject: project, connectionKey: remoteServerId } = host
    // `canDownload` already implies a project; the second check narrows the type.
    if (!canDownload || !project) return
    setProgress(NO_PROGRESS)
    setRun({ phase: 'running', tag })
    live.current = startOllamaPull({ project, remoteServerId }, tag, {
      // A report without a percentage keeps the previous one: after 40, the bar stays at 40
      // instead of vanishing.
      onProgress: (next) => setProgress((before) => ({ ...next, percent: next.percent ?? before.percent })),
      onComplete({ status, error }) {
        setRun({ phase: status, tag, error })
        // The agents list the new model only after the host has detected them again, so request that.
        if (status === 'success')
          host.rediscoverAgents().catch(() => setRun({ phase: status, tag, inventoryRefreshFailed: true }))
      },
    })
  }

  function cancelDownload() {
    // 'cancelling' is accepted too, so that a stop that failed can be tried again. The phase then
    // stays 'cancelling' and carries the error, because the script may still be running.
    if (run?.phase !== 'running' && run?.phase !== 'cancelling') return
    setRun({ phase: 'cancelling', tag: run.tag })
    live.current?.cancel().then(
      () => setRun({ phase: 'cancelled', tag: run.tag }),
      () => setRun({ phase: 'cancelling', tag: run.tag, error: t("The download couldn't be stopped.") }),
    )
  }

  return {
    tagInput,
    setTagInput,
    run,
    output: progress.output,
    percent: run?.phase === 'success' ? 100 : progress.percent,
    tagInvalid: tag !== '' && !isOllamaModelName(tag),
    running: run?.phase === 'running',
    cancelling: run?.phase === 'cancelling',
    unavailableReason,
    canDownload,
    startDownload,
    cancelDownload,
  }
}

type PullListener = {
  onProgress(progress: PullProgress): void
  onComplete(outcome: { status: 'success' | 'failed'; error?: string | undefined }): void
}

function startOllamaPull(place: OllamaPlace, tag: string, listener: PullListener): OllamaRun {
  const tracker = createPullOutputTracker()
  // Reads the tracker at the time of the call, so a failed end gets the error from the latest
  // output. A shell that didn't start has its own error, which comes first.
  const progress = () => readPullProgress(tracker.current())
  return runOllamaScript(place, {
    name: 'ollama-pull',
    text: buildOllamaPullScript(tag, place.project.location.kind),
    tracker,
    onOutput: () => listener.onProgress(progress()),
    onComplete: ({ isSuccess, startError }) =>
      listener.onComplete(
        isSuccess ? { status: 'success' } : { status: 'failed', error: startError ?? progress().error },
      ),
  })
}
