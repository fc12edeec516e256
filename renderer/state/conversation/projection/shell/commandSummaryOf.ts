/*
 * Turns a command item's payload into a short summary, preferring the actions reported with it and
 * falling back to the command text. Results, including misses, are kept per payload object, so a
 * payload changed in place keeps its first summary.
 */
import { isRecord } from '../../../../contracts/helpers/isRecord.ts'
import type { RuntimePayload } from '../../../../contracts/records/threads/runtimeEvent.ts'
import { showHidden } from '../../../../frame/text/showHidden.ts'
import type { CommandSummary } from './commandSummary.ts'
import { summarizeParsedCommandActions, type ParsedCommandAction } from './parsedCommandActions.ts'
import { summarizeShellCommand } from './summarizeShellCommand.ts'

const summaries = new WeakMap<RuntimePayload, CommandSummary | null>()

/**
 * Describes a command item, using the actions that its agent reports or the command itself. The result is
 * cached.
 */
export function commandSummaryOf(payload: RuntimePayload): CommandSummary | undefined {
  let summary = summaries.get(payload)
  // Null marks a payload without a summary. Storing undefined would look like a missing entry, and
  // the payload would be parsed again on each call.
  if (summary === undefined) summaries.set(payload, (summary = summarize(payload) ?? null))
  return summary ?? undefined
}

function summarize(payload: RuntimePayload): CommandSummary | undefined {
  const actions = payload.actions ?? payload.commandActions
  // An empty list passes this check too, but gives no summary, so the command text is used.
  if (Array.isArray(actions) && actions.every(isAction)) {
    const summary = summarizeParsedCommandActions(actions)
    if (summary) return summary
  }
  return typeof payload.command === 'string' ? summarizeShellCommand(showHidden(payload.command)) : undefined
}

function isAction(action: unknown): action is ParsedCommandAction {
  return isRecord(action) && typeof action.kind === 'string'
}
