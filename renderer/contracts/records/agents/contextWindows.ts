import { parseTokenCount, parseTokenCountList } from '../../helpers/tokenCounts.ts'

/** A context size that an agent offers for its threads. Threads store the id as their `contextSize`. */
export type ContextWindow = { id: string; label: string; tokens: number }

/** The context sizes that an agent accepts, and those that it offers until the user changes them. */
export type ContextWindowRules = { min: number; max: number; defaults: readonly ContextWindow[] }

export const CONTEXT_WINDOWS_SETTING = 'contextWindows'

export const CLAUDE_CONTEXT_WINDOWS: ContextWindowRules = {
  min: 100_000,
  max: 1_000_000,
  defaults: [contextWindow(200_000), contextWindow(1_000_000)],
}

export const CODEX_CONTEXT_WINDOWS: ContextWindowRules = {
  min: 16_000,
  max: 2_000_000,
  defaults: [contextWindow(272_000), contextWindow(1_000_000)],
}

/** Accepts numbers of tokens such as `200000`, `200k` or `1M`. */
export function parseContextWindow(
  text: string,
  { min, max }: ContextWindowRules,
): ContextWindow | undefined {
  const tokens = parseTokenCount(text)?.tokens
  return tokens && tokens >= min && tokens <= max ? contextWindow(tokens) : undefined
}

export function readContextWindows(stored: unknown, rules: ContextWindowRules): ContextWindow[] {
  return parseTokenCountList(stored, rules.defaults, (entry) => parseContextWindow(entry, rules))
}

export function serializeContextWindows(windows: readonly ContextWindow[]): string {
  return JSON.stringify(windows.map(({ tokens }) => tokens))
}

export function contextWindowsEqual(a: readonly ContextWindow[], b: readonly ContextWindow[]): boolean {
  return serializeContextWindows(a) === serializeContextWindows(b)
}

function contextWindow(tokens: number): ContextWindow {
  const label = tokens % 100_000 === 0 && tokens >= 1e6 ? `${tokens / 1e6}M` : `${tokens / 1e3}k`
  return { id: label.toLowerCase(), label, tokens }
}
