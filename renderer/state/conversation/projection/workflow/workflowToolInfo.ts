/*
 * Reads what a workflow call says about its run, preferring separate fields to the result's text.
 * `callRun` collects the run's id and folder unchecked, `callRunPaths` validates the pair, and
 * `workflowToolInfo` returns nothing if that fails. The description and script are read
 * independently, so a call can be described before its run can be located.
 */
import { isRecord, type Fields } from '../../../../contracts/helpers/isRecord.ts'
import type { RuntimePayload } from '../../../../contracts/records/threads/runtimeEvent.ts'
import { argumentsOf, firstText, trimmedText } from '../../items/payload.ts'
import { isWorkflowToolCall } from '../../items/toolCalls.ts'
import { workflowRunPaths, type WorkflowRunPaths } from './workflowRunPaths.ts'

export type WorkflowToolInfo = { runId: string; transcriptDir: string; summary?: string }

/**
 * Returns the workflow run that a tool call has started. Undefined if the call doesn't say where the run is
 * stored.
 */
export function workflowToolInfo(payload: RuntimePayload): WorkflowToolInfo | undefined {
  // A `workflow` record is enough, even if the call isn't recognized as a workflow tool.
  if (!isWorkflowToolCall(payload) && !isRecord(payload.workflow)) return undefined
  const paths = callRunPaths(payload)
  if (!paths) return undefined
  const summary = workflowSummary(payload)
  return { runId: paths.runId, transcriptDir: paths.transcriptDir, ...(summary && { summary }) }
}

export function callRunPaths(payload: RuntimePayload): WorkflowRunPaths | undefined {
  return workflowRunPaths(callRun(payload))
}

/**
 * Returns the workflow run that a tool call reports, either in separate fields or in the text of its result.
 */
export function callRun(payload: RuntimePayload): { runId?: string; transcriptDir?: string } {
  // The order sets the precedence: reported fields, then the result, then the arguments.
  const sources = [payload.workflow, payload.result, argumentsOf(payload)].filter(isRecord)
  const text = resultText(payload)
  // The id and the folder are looked up separately, so one may come from a field and the other
  // from text. Marks around the words are tolerated: "**Run ID:** wf_1" gives "wf_1".
  const runId =
    firstOf(sources, 'runId', 'run_id') ?? /^[^\w\r\n]*run ?id[^\w\r\n]+([\w.-]+)/im.exec(text)?.[1]
  // Takes the rest of the line after the colon, so the folder may contain spaces.
  const transcriptDir =
    firstOf(sources, 'transcriptDir', 'transcript_dir') ??
    /^[^\w\r\n]*transcript ?(?:s|dir|directory|folder)[^:\r\n]*: *(\S.*)$/im.exec(text)?.[1]
  return { ...(runId && { runId }), ...(transcriptDir && { transcriptDir }) }
}

export function workflowSummary(payload: RuntimePayload): string | undefined {
  const { workflow, progress } = payload
  return (
    trimmedText(isRecord(workflow) && workflow.summary) ??
    trimmedText(isRecord(progress) && progress.description) ??
    trimmedText(/^[^\S\r\n]*Summary:(.*)$/m.exec(resultText(payload))?.[1])
  )
}

/** Returns the purpose of the workflow, if the call contains one. */
export function workflowDescription(payload: RuntimePayload): string | undefined {
  // The backreference ends the description at the quote that opened it, so "it's done" in double
  // quotes stays whole.
  return (
    workflowSummary(payload) ??
    trimmedText(/\bdescription\s*:\s*(['"`])(.*?)\1/.exec(workflowScript(payload))?.[2]) ??
    trimmedText(argumentsOf(payload).description)
  )
}

const MAX_SCRIPT_LENGTH = 65_536

export function workflowScript(payload: RuntimePayload): string {
  // The cut bounds the text that the patterns have to scan. Agents declared beyond it are missing
  // from the plan.
  return (firstText(argumentsOf(payload), 'script', 'code') ?? '').slice(0, MAX_SCRIPT_LENGTH)
}

function resultText({ result }: RuntimePayload): string {
  if (typeof result === 'string') return result
  const content = isRecord(result) ? result.content : result
  if (!Array.isArray(content)) return ''
  return content
    .flatMap((entry) => (isRecord(entry) && typeof entry.text === 'string' ? [entry.text] : []))
    .join('\n')
}

/**
 * Tries all keys on one source before the next, so `run_id` in the first source beats `runId` in
 * the second.
 */
function firstOf(sources: readonly Fields[], ...keys: string[]): string | undefined {
  return sources.map((source) => firstText(source, ...keys)).find(Boolean)
}
