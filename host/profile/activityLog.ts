import type { RuntimeEvent } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { ThreadConfig } from '../../renderer/contracts/records/threads/threadConfig.ts'
import type { PromptSegment } from '../../renderer/contracts/records/threads/promptSegment.ts'
import { writeIfRoom } from '../store/diskFailure.ts'
import type { Store } from '../store/openStore.ts'

/**
 * The settings with which a prompt was sent, such as the model. They are stored as JSON, and the statistics
 * count prompts with the same JSON together.
 */
export type PromptChoice = {
  provider: string
  model: string
  mode?: ThreadConfig['mode']
  effort?: string
  fast?: boolean
  startsThread: boolean
}

export type Prompt = {
  threadId: string
  provider: string
  config: ThreadConfig
  segments?: readonly PromptSegment[]
  /** Whether the message answers an agent's question, and therefore isn't a prompt. */
  isAnswer: boolean
}

type Run = { kind: 'mcp'; name: string } | { kind: 'subagent' | 'workflow' | 'goal' }

/** Records what the user does with agents. The records are kept when their threads are removed. */
export type ActivityLog = {
  notePrompt(prompt: Prompt): void
  noteRuns(threadId: string, provider: string, runs: readonly Run[]): void
}

export function createActivityLog(store: Store): ActivityLog {
  const insert = store.prepare('INSERT INTO usage_events (at, kind, thread_id, record) VALUES (?, ?, ?, ?)')
  const earlier = store.prepare("SELECT 1 FROM usage_events WHERE thread_id = ? AND kind = 'prompt' LIMIT 1")
  const add = (kind: string, threadId: string, record: unknown) =>
    insert.run(Date.now(), kind, threadId, JSON.stringify(record))
  return {
    notePrompt({ threadId, provider, config, segments = [], isAnswer }) {
      if (isAnswer) return void add('answer', threadId, { provider })
      const { model, mode, effort, fast } = config
      const startsThread = earlier.get(threadId) === undefined
      const choice: PromptChoice = { provider, model, mode, effort, fast: fast || undefined, startsThread }
      add('prompt', threadId, choice)
      for (const segment of segments) {
        if (segment.kind === 'skill') add('skill', threadId, { provider, name: segment.name })
      }
    },
    noteRuns(threadId, provider, runs) {
      if (runs.length === 0) return
      const write = () => {
        for (const { kind, ...run } of runs) add(kind, threadId, { provider, ...run })
      }
      writeIfRoom(() => store.quickTransaction(write))
    },
  }
}

/**
 * Returns what the statistics count besides turns: calls of MCP tools (by server), finished sub-agents and
 * workflows, and goals that were set.
 */
export function endedRuns(events: readonly RuntimeEvent[]): Run[] {
  return events.flatMap((event): Run[] => {
    if (event.type === 'item.started' && event.itemType === 'goal') return [{ kind: 'goal' }]
    if (event.type !== 'item.completed') return []
    const { name, subAgentStatus, workflow } = event.payload ?? {}
    if (workflow) return [{ kind: 'workflow' }]
    const server = typeof name === 'string' ? /^mcp__(.+?)__/.exec(name)?.[1] : undefined
    if (server) return [{ kind: 'mcp', name: server }]
    return subAgentStatus === undefined ? [] : [{ kind: 'subagent' }]
  })
}
