import type { Store } from '../store/openStore.ts'

/** A prompt and its turn, as the host records them. */
export type SeededTurn = {
  at: number
  provider: string
  model: string
  mode?: string
  effort?: string
  fast?: boolean
  startsThread?: boolean
  durationMs?: number
  /** How many tokens were used for input, output, cache reads and cache writes. */
  tokens?: readonly [number, number, number, number]
  costUsd?: number
}

type Run = {
  at: number
  kind: 'skill' | 'mcp' | 'subagent' | 'answer' | 'ai_commit' | 'ai_pr'
  name?: string
  provider: string
  model?: string
}

export function seedActivity(store: Store, turns: readonly SeededTurn[], runs: readonly Run[] = []): void {
  const insert = store.prepare(
    "INSERT INTO usage_events (at, kind, thread_id, record) VALUES (?, ?, 'gone', ?)",
  )
  store.transaction(() => {
    for (const { at, durationMs, tokens, costUsd, startsThread = false, ...choice } of turns) {
      const { provider, model, mode, effort, fast } = choice
      insert.run(at, 'prompt', JSON.stringify({ provider, model, mode, effort, fast, startsThread }))
      const [input, output, cacheRead, cacheWrite] = tokens ?? []
      const spent = {
        provider,
        model,
        durationMs,
        costUsd,
        ...(tokens && { tokens: { input, output, cacheRead, cacheWrite } }),
      }
      insert.run(at + (durationMs ?? 0), 'turn', JSON.stringify(spent))
    }
    for (const { at, kind, ...run } of runs) insert.run(at, kind, JSON.stringify(run))
  })
}

const DAY_MS = 86_400_000
const HABITS = [
  { provider: 'claude', model: 'opus', effort: 'high', price: 12 },
  { provider: 'claude', model: 'sonnet', effort: 'medium', price: 4 },
  { provider: 'codex', model: 'gpt-5-codex', effort: 'high', price: 6 },
  { provider: 'codex:work', model: 'gpt-5-codex', effort: 'low', price: 6 },
  { provider: 'gemini', model: 'gemini-pro', price: undefined },
]
const TOOLS = ['github', 'browser', 'postgres', 'linear']
const SKILLS = ['code-review', 'release-notes', 'write-tests']

/** Adds the activity of a busy developer for the days up to `until`. The data is the same at each call. */
export function seedWorkingDays(store: Store, days: number, promptsPerDay: number, until = Date.now()): void {
  const random = seededRandom()
  const pick = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)]!
  const turns: SeededTurn[] = []
  const runs: Run[] = []
  for (let day = days - 1; day >= 0; day -= 1) {
    const time = until - day * DAY_MS
    const isWeekend = [0, 6].includes(new Date(time).getUTCDay())
    const mood = isWeekend ? 0.15 : 0.4 + random() * 1.2
    // Leave some days without activity, but never the last ones, so that the statistics show a streak.
    const prompts = day > 3 && random() < (isWeekend ? 0.6 : 0.08) ? 0 : Math.ceil(promptsPerDay * mood)
    for (let index = 0; index < prompts; index += 1) {
      const at = time - Math.floor(random() ** 2 * (day === 0 ? DAY_MS / 12 : DAY_MS * 0.4))
      // Simulate a user who prefers other agents and models each year.
      const habit = HABITS[Math.floor(random() ** 2 * HABITS.length + day / 400) % HABITS.length]!
      const { price, ...choice } = habit
      const input = Math.floor(random() * 4000)
      const tokens = [input, Math.floor(random() * 2500), input * 9, Math.floor(input * 0.8)] as const
      const total = tokens.reduce((sum, count) => sum + count, 0)
      turns.push({
        at,
        ...choice,
        mode: random() < 0.25 ? 'plan' : 'agent',
        fast: random() < 0.15,
        startsThread: index % 6 === 0,
        durationMs: Math.floor(random() ** 4 * 2_400_000) + 4000,
        tokens,
        ...(price && { costUsd: (total * price) / 5e6 }),
      })
      if (random() < 0.1) runs.push({ at, kind: 'mcp', name: pick(TOOLS), provider: choice.provider })
      if (random() < 0.05) runs.push({ at, kind: 'skill', name: pick(SKILLS), provider: choice.provider })
      if (random() < 0.05) runs.push({ at, kind: 'subagent', name: 'Explore', provider: choice.provider })
      if (random() < 0.08) runs.push({ at, kind: 'ai_commit', ...choice })
      if (random() < 0.02) runs.push({ at, kind: 'ai_pr', ...choice })
    }
  }
  seedActivity(store, turns, runs)
}

function seededRandom(): () => number {
  let state = 7
  return () => {
    state = (state * 1_103_515_245 + 12_345) % 2 ** 31
    return state / 2 ** 31
  }
}
