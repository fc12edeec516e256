import { isRecord } from '../../renderer/contracts/helpers/isRecord.ts'
import { valueAtPath } from '../../renderer/contracts/helpers/valueAtPath.ts'
import type { BackgroundTask } from '../../renderer/contracts/records/threads/runtimeEvent.ts'

/** The message that lists all background tasks of Claude's program. It's sent with each change. */
const TASKS = 'background_tasks_changed'
/**
 * The messages that contain the number of tokens that a sub-agent has used. Claude sends the first kind while
 * the sub-agent works, and the second when it has ended.
 */
const PROGRESS = ['task_progress', 'task_notification']

export const CLAUDE_TASKS = [TASKS, ...PROGRESS].map((subtype) => ({ type: 'system', subtype }))

const CATEGORIES: Record<string, BackgroundTask['category']> = {
  local_bash: 'command',
  local_workflow: 'workflow',
}

/**
 * Returns Claude's background tasks. Leaves out sub-agents, which are shown separately, and tasks that only
 * watch something, which never end.
 */
export function readClaudeTasks(message: Record<string, unknown>): BackgroundTask[] | undefined {
  if (message.subtype !== TASKS || !Array.isArray(message.tasks)) return undefined
  return message.tasks.filter(isRecord).flatMap((task): BackgroundTask[] => {
    const { task_id: taskId, task_type: type, description, ambient } = task
    if (typeof taskId !== 'string' || type === 'local_agent' || ambient === true) return []
    const category = CATEGORIES[String(type)] ?? 'other'
    const kind = category === 'command' ? 'command' : 'other'
    return [{ taskId, kind, category, description: typeof description === 'string' ? description : taskId }]
  })
}

export function readTaskUsage(
  message: Record<string, unknown>,
): { taskId: string; tokens: number } | undefined {
  const { subtype, task_id: taskId, usage } = message
  const tokens = valueAtPath(usage, ['total_tokens'])
  return PROGRESS.includes(String(subtype)) && typeof taskId === 'string' && typeof tokens === 'number'
    ? { taskId, tokens }
    : undefined
}
