import { ERROR_CODE_MESSAGE_KEYS } from './errorCodes.ts'
import { ERROR_MESSAGE_PATTERNS, PULL_BLOCKED } from './errorPatterns.ts'
import { errorText } from './errorText.ts'
import { translateKnownMessage } from './knownMessages.ts'
import { translateMessageKey } from './translateMessageKey.ts'

export interface DescribedError {
  /** One translated message. */
  summary: string
  /** The host's raw output; often empty. */
  details: string
}

const CALL_PREFIX = /^Error invoking remote method '[^']+':\s*(?:[A-Za-z]*Error:\s*)?/i
const DETAILS_SEPARATOR = '\0__XV_DETAILS__\0'

/** Turns any error into a short text in the user's language, and the raw output that came with it. */
export function describeError(error: unknown): DescribedError {
  if (codeOf(error) === 'agent_failed') return describeAgentFailure(errorText(error))
  const { summary, details } = splitDetails(error)

  const codeKey = keyOfErrorCode(error)
  if (codeKey) {
    const translated = translateMessageKey(codeKey)
    return { summary: translated, details: details || (summary === translated ? '' : summary) }
  }

  const hook = findFailedHook(details || summary)
  if (hook !== undefined) {
    const translated =
      hook === 'pre-commit' || hook === ''
        ? translateMessageKey('git.commit.hookFailed')
        : translateMessageKey('git.hook.failed', { hook })
    return { summary: translated, details: details || summary }
  }

  for (const { pattern, key, parameters } of ERROR_MESSAGE_PATTERNS) {
    if (pattern.test(summary)) return { summary: translateMessageKey(key, parameters?.(summary)), details }
  }
  return { summary: translateKnownMessage(summary), details }
}

/**
 * Describes an agent's own failure message. Doesn't use `ERROR_MESSAGE_PATTERNS`, because an agent may mean
 * something else by the same words.
 */
export function describeAgentFailure(message: string): DescribedError {
  const { summary, details } = splitDetails(message)
  return { summary: translateKnownMessage(summary), details }
}

/** Returns the text to show to the user for any error. */
export const translateErrorMessage = (error: unknown): string => describeError(error).summary

/** Whether git refused to pull or merge until local changes are committed or stashed. */
export const isPullBlockedByLocalChanges = (error: unknown): boolean =>
  PULL_BLOCKED.test(splitDetails(error).summary)

function splitDetails(error: unknown): DescribedError {
  const text = errorText(error).replace(CALL_PREFIX, '')
  const end = text.indexOf(DETAILS_SEPARATOR)
  if (end < 0) return { summary: text, details: '' }
  return { summary: text.slice(0, end), details: text.slice(end + DETAILS_SEPARATOR.length) }
}

function keyOfErrorCode(error: unknown): string | undefined {
  const code = codeOf(error)
  return typeof code === 'string' ? ERROR_CODE_MESSAGE_KEYS.get(code) : undefined
}

const codeOf = (error: unknown): unknown =>
  typeof error === 'object' && error !== null ? (error as { code?: unknown }).code : undefined

/** Returns the git hook that failed according to a text, or "pre-commit" if the text doesn't name it. */
function findFailedHook(output: string): string | undefined {
  // Ignore git's hints, because they also name hooks that were skipped because they aren't executable.
  const text = output.replace(/^hint: .*$/gm, '')
  const managed = /husky\s*-\s*([\w.-]+)\s+hook/i.exec(text)
  if (managed) return managed[1]
  const path = /\.husky\/([\w.-]+)|\.git\/hooks\/([\w.-]+)/.exec(text)
  if (path) return path[1] ?? path[2]
  return /hook .* (failed|exited)/i.test(text) ? 'pre-commit' : undefined
}
