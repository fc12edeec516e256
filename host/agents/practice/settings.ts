import type { SessionConfigOption } from '@agentclientprotocol/sdk/unstable'
import type { PracticeSession } from './turn.ts'

export const CONTEXT_SIZE = 200_000

/** The practice agent's pause between two words, keyed by the model that the user has chosen. */
export const PACE_MS: Readonly<Record<string, number>> = { steady: 12, quick: 0 }

export function newSession(cwd: string): PracticeSession {
  return { cwd, model: 'steady', effort: 'medium', mode: 'ask', usedTokens: 9000, mcpServers: [] }
}

export function configOptions({ model, effort, mode }: PracticeSession): SessionConfigOption[] {
  return [
    {
      id: 'model',
      name: 'Model',
      category: 'model',
      type: 'select',
      currentValue: model,
      options: [
        { value: 'steady', name: 'Steady practice', description: 'Writes at reading speed' },
        { value: 'quick', name: 'Quick practice', description: 'Answers at once' },
      ],
    },
    {
      id: 'effort',
      name: 'Effort',
      category: 'thought_level',
      type: 'select',
      currentValue: effort,
      options: [
        { value: 'low', name: 'Low' },
        { value: 'medium', name: 'Medium' },
        { value: 'high', name: 'High' },
      ],
    },
    {
      id: 'mode',
      name: 'Mode',
      category: 'mode',
      type: 'select',
      currentValue: mode,
      options: [
        { value: 'ask', name: 'Ask first', description: 'Asks before it edits or runs anything' },
        { value: 'bypass', name: 'Full access', description: 'Edits and runs without asking' },
        { value: 'plan', name: 'Plan', description: 'Proposes a plan before it changes anything' },
      ],
    },
  ]
}
