import type { SessionUpdate } from '@agentclientprotocol/sdk/unstable'
import { z } from 'zod'
import { isRecord } from '../../renderer/contracts/helpers/isRecord.ts'
import { valueAtPath } from '../../renderer/contracts/helpers/valueAtPath.ts'
import { CLAUDE_TASKS } from './claudeTasks.ts'

/*
 * What agents tell of trouble with their model's service. The protocol has no words for it, so each has its own. Without
 * them a failure looks like an answer, and minutes of new attempts like work.
 */

export type ModelTrouble =
  /** The agent asks its service again by itself. */
  | { kind: 'retry'; message: string }
  /** The turn has failed, though it will be reported as ended. What the agent says next is why. */
  | { kind: 'failure' }
  | { kind: 'none' }

/** From Codex, which tells the state of its conversation beside the updates. */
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
 * From Copilot, whose program speaks in the voice of its model, each time in one piece. It says why a turn fails with its
 * last words: the model's own may begin alike.
 */
function remarkOfCopilot(update: SessionUpdate): ModelTrouble | undefined {
  if (update.sessionUpdate !== 'agent_message_chunk' || update.content.type !== 'text') return undefined
  const [, tone, message = ''] = /^(Info|Error): ([\s\S]+)$/.exec(update.content.text) ?? []
  if (tone === 'Error') return { kind: 'failure' }
  if (message.startsWith('Request failed')) return { kind: 'retry', message }
  // The call that was refused says so.
  return message === 'Operation cancelled by user' ? { kind: 'none' } : undefined
}

/**
 * From Pi, whose adapter speaks in the voice of its model, each time in one piece. It begins with what Pi has loaded. Where
 * it can't ask for the version, the list of files comes first.
 */
function remarkOfPi(update: SessionUpdate): ModelTrouble | undefined {
  if (update.sessionUpdate !== 'agent_message_chunk' || update.content.type !== 'text') return undefined
  const { text } = update.content
  const [, attempt, limit] = /^Retrying \(attempt (\d+)\/(\d+), [^)]*\)\.\.\.$/.exec(text) ?? []
  if (attempt) {
    const message = `The model's service gave no answer. Attempt ${attempt} of ${limit} follows.`
    return { kind: 'retry', message }
  }
  return PI_NOTES.test(text) ? { kind: 'none' } : undefined
}

const PI_NOTES =
  /^(Retry finished, resuming\.$|pi v\d[^\n]*\n---\n|New version available: v\d|## (Context|Skills|Prompts|Extensions)\n- ([A-Z]:\\|\/|npm:))/

export const REMARKS = { copilot: remarkOfCopilot, pi: remarkOfPi }

/** From Claude, which passes on the messages of its program that are asked for. */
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
  return `The model's service gave no answer (${cause}). Attempt ${String(attempt)} of ${String(limit)} follows.`
}

/** Why a turn has failed. Its adapter keeps that of turns which Claude began by itself. */
export function failureOfClaude(message: Record<string, unknown>): string | undefined {
  const { type, is_error: isError, terminal_reason: end, result, errors } = message
  if (type !== 'result' || isError !== true) return undefined
  // Someone stopped it, or it went on after an action that was refused.
  if (end === 'completed' || String(end).startsWith('aborted')) return undefined
  return isText(result)
    ? result
    : (Array.isArray(errors) && errors.join('\n')) || 'Claude failed without saying why.'
}

/** From OpenCode, which says it only on its port. */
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
  return `The model's service gave no answer (${status.message}). Attempt ${status.attempt + 1} follows.`
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''
