import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'

/** The address of Ollama on the machine that runs the agent. */
export const OLLAMA_ADDRESS = 'http://127.0.0.1:11434'

export const LOCAL_CONTEXT_LENGTH_MIN = 2048
export const LOCAL_CONTEXT_LENGTH_MAX = 1_048_576
export const MODEL_NAME_LIMIT = 200

/** Whether a model name is safe to type into a shell. Rejects everything that a shell could interpret. */
export function isOllamaModelName(name: string): boolean {
  return name.length <= MODEL_NAME_LIMIT && /^[a-z0-9][\w./-]*(?::\w[\w.-]*)?$/i.test(name)
}

/** Extracts a model's tag from a whole command, because Ollama's website offers "ollama run …" to copy. */
export function normalizeOllamaTag(text: string): string {
  return text.trim().replace(/^ollama\s+(?:pull|run)\s+/, '')
}

export function isLocalContextLength(tokens: number): boolean {
  return Number.isInteger(tokens) && tokens >= LOCAL_CONTEXT_LENGTH_MIN && tokens <= LOCAL_CONTEXT_LENGTH_MAX
}

export type TypedContextLength =
  | { kind: 'default' | 'invalid'; tokens?: undefined }
  | { kind: 'valid'; tokens: number }

/**
 * Parses the input of a number field. Browsers report an empty text for an invalid number, too. `isBadInput`
 * is true in that case, and false if the field is really empty.
 */
export function parseLocalContextLength(text: string, isBadInput = false): TypedContextLength {
  if (text.trim() === '') return { kind: isBadInput ? 'invalid' : 'default' }
  const tokens = Number(text)
  return isLocalContextLength(tokens) ? { kind: 'valid', tokens } : { kind: 'invalid' }
}

/**
 * Returns the name for a copy of a model with another context length. The name is always the same, so that an
 * existing copy is reused.
 */
export function contextAliasName(baseModel: string, contextLength: number): string {
  return `${baseModel.includes(':') ? baseModel : `${baseModel}:latest`}-quorvane-ctx${contextLength}`
}

export function isContextAlias(name: string): boolean {
  return /-quorvane-ctx\d+$/.test(name)
}

export function canCarryContextAlias(baseModel: string): boolean {
  const longest = contextAliasName(baseModel, LOCAL_CONTEXT_LENGTH_MAX)
  return isOllamaModelName(baseModel) && isOllamaModelName(longest) && !isContextAlias(baseModel)
}

export function isDeclaredOllamaEndpoint(endpoint: string, declared: string): boolean {
  const plain = (address: string) =>
    address.trim().replace('//localhost:', '//127.0.0.1:').replace(/\/+$/, '')
  return declared !== '' && plain(endpoint) === plain(declared)
}

const MODEL_PREFIX = 'ollama/'

/**
 * Lists the ids of the Ollama models that the agents report, without the aliases created for a context
 * length.
 */
export function listOllamaModels(statuses: readonly AgentStatus[]): string[] {
  const ids = statuses.flatMap(({ installed, capabilities }) =>
    installed ? capabilities.models.map(({ id }) => id) : [],
  )
  return [...new Set(ids)].filter((id) => id.startsWith(MODEL_PREFIX) && !isContextAlias(id))
}

export function localModelSuggestions(statuses: readonly AgentStatus[]): string[] {
  return listOllamaModels(statuses).map((id) => id.slice(MODEL_PREFIX.length))
}
