import type { SessionUpdate } from '@agentclientprotocol/sdk/unstable'
import { z } from 'zod'
import { isRecord } from '../../renderer/contracts/helpers/isRecord.ts'
import { valueAtPath } from '../../renderer/contracts/helpers/valueAtPath.ts'
import { CLAUDE_TASKS } from './claudeTasks.ts'

/*
 * Recognizes trouble with the model's service. The protocol has no messages for it, so each agent reports it
 * in its own way. Without this, a failure would look like an answer, and minutes of retries like work.
 */

export type ModelTrouble =
  /** The agent tries again by itself. */
  | { kind: 'retry'; message: string }
  /**
   * The turn has failed, though the agent will report a normal end. Copilot's message itself says why, while
   * Codex says it in the next one.
   */
  | { kind: 'failure' }
  | { kind: 'none' }

/**
 * Returns the problem with the model's service that an update from Codex reports, either as an error or as
 * the new state of the conversation.
 */
export function troubleOfUpdate(update: SessionUpdate): ModelTrouble | undefined {
  if (update.sessionUpdate !== 'session_info_update') return undefined
  const error = valueAtPath(update._meta, ['codex', 'error'])
  if (isRecord(error) && error.willRetry === true) {
    const { message, additionalDetails } = error
    return { kind: 'retry', message: [message, additionalDetails].filter(isText).join('\n') }
  }
  const status = valueAtPath(update._meta, ['codex', 'threadStatus', 'type'])
  if (status === undefined) return undefined
  return { kind: status === 'systemError' ? 'failure' : 'none' }
}

/**
 * Recognizes errors and other notes from Copilot's own program, which it sends as if the model had written
 * them. Each note arrives as one update. An error only counts if it's the last message of a turn, because an
 * answer of the model may also begin with "Error:".
 */
function remarkOfCopilot(update: SessionUpdate): ModelTrouble | undefined {
  if (update.sessionUpdate !== 'agent_message_chunk' || update.content.type !== 'text') return undefined
  const [, tone, message = ''] = /^(Info|Error): ([\s\S]+)$/.exec(update.content.text) ?? []
  if (tone === 'Error') return { kind: 'failure' }
  if (message.startsWith('Request failed')) return { kind: 'retry', message }
  // Show nothing for this message, because the tool call already shows that the user has refused it.
  return message === 'Operation cancelled by user' ? { kind: 'none' } : undefined
}

/**
 * Recognizes notes from Pi's own program, such as retries, which it sends as if the model had written them.
 * Each note arrives as one update. The first one lists what Pi has loaded, and begins with Pi's version if
 * that is known.
 */
function remarkOfPi(update: SessionUpdate): ModelTrouble | undefined {
  if (update.sessionUpdate !== 'agent_message_chunk' || update.content.type !== 'text') return undefined
  const { text } = update.content
  const [, attempt, limit] = /^Retrying \(attempt (\d+)\/(\d+), [^)]*\)\.\.\.$/.exec(text) ?? []
  if (attempt) {
    const message = `The model didn't answer. Trying again (attempt ${attempt} of ${limit}).`
    return { kind: 'retry', message }
  }
  return PI_NOTES.test(text) ? { kind: 'none' } : undefined
}

const PI_NOTES =
  /^(Retry finished, resuming\.$|pi v\d[^\n]*\n---\n|New version available: v\d|## (Context|Skills|Prompts|Extensions)\n- ([A-Z]:\\|\/|npm:))/

export const REMARKS = { copilot: remarkOfCopilot, pi: remarkOfPi }

/**
 * The messages of Claude's program that the host needs. Claude's adapter only passes on the requested ones.
 */
export const CLAUDE_MESSAGES = {
  method: '_claude/sdkMessage',
  wanted: [
    { type: 'system', subtype: 'api_retry' },
    { type: 'command_lifecycle' },
    { type: 'result' },
    ...CLAUDE_TASKS,
  ],
}

export function retryOfClaude(message: Record<string, unknown>): string | undefined {
  if (message.subtype !== 'api_retry') return undefined
  const { attempt, max_retries: limit, error_status: status, error } = message
  const reason = [status, isText(error) && error !== 'unknown' && error.replaceAll('_', ' ')]
  const cause = reason.filter(Boolean).join(' ') || 'no connection'
  return `The model didn't answer (${cause}). Trying again (attempt ${String(attempt)} of ${String(limit)}).`
}

/** Returns why a turn has failed. Claude's adapter doesn't report this for turns that Claude began itself. */
export function failureOfClaude(message: Record<string, unknown>): string | undefined {
  const { type, is_error: isError, terminal_reason: end, result, errors } = message
  if (type !== 'result' || isError !== true) return undefined
  // This is no failure: the user has stopped the turn, or it continued after a refused action.
  if (end === 'completed' || String(end).startsWith('aborted')) return undefined
  return isText(result)
    ? result
    : (Array.isArray(errors) && errors.join('\n')) || 'Claude failed without saying why.'
}

/**
 * The event with which OpenCode reports that it retries a request to the model. It is only sent through
 * OpenCode's own server.
 */
const RetryEvent = z.object({
  payload: z.object({
    type: z.literal('session.status'),
    properties: z.object({
      sessionID: z.string(),
      status: z.object({ type: z.literal('retry'), attempt: z.number(), message: z.string() }),
    }),
  }),
})

export function retryOfOpenCode(event: unknown, sessionId: string): string | undefined {
  const { sessionID, status } = RetryEvent.safeParse(event).data?.payload.properties ?? {}
  if (!status || sessionID !== sessionId) return undefined
  return `The model didn't answer (${status.message}). Trying again (attempt ${status.attempt + 1}).`
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''
