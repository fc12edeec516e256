import { isRecord } from '../../renderer/contracts/helpers/isRecord.ts'
import type { BackgroundTask } from '../../renderer/contracts/records/threads/runtimeEvent.ts'

/** What Claude's program runs in the background, told whole with each change. */
export const CLAUDE_TASKS = { type: 'system', subtype: 'background_tasks_changed' }

const CATEGORIES: Record<string, BackgroundTask['category']> = {
  local_bash: 'command',
  local_workflow: 'workflow',
}

/** Sub-agents have rows of their own, and what only keeps watch never ends. */
export function readClaudeTasks(message: Record<string, unknown>): BackgroundTask[] | undefined {
  if (message.subtype !== CLAUDE_TASKS.subtype || !Array.isArray(message.tasks)) return undefined
  return message.tasks.filter(isRecord).flatMap((task): BackgroundTask[] => {
    const { task_id: taskId, task_type: type, description, ambient } = task
    if (typeof taskId !== 'string' || type === 'local_agent' || ambient === true) return []
    const category = CATEGORIES[String(type)] ?? 'other'
    const kind = category === 'command' ? 'command' : 'other'
    return [{ taskId, kind, category, description: typeof description === 'string' ? description : taskId }]
  })
}
