/*
 * Decides what happens to a thread's list of background tasks when the host reports a list or the
 * session ends. The first rule that fits the event names an action, and reduceBackgroundTasks
 * turns it into a patch, which is empty if nothing changes. The comparisons at the end serve the
 * rule for unchanged lists, so that an equal report doesn't replace the state.
 */
import type { BackgroundTask } from '../../../contracts/records/threads/runtimeEvent.ts'
import { TASK_OUTPUT_MAX_CHARS } from '../../../contracts/wire/limits.ts'
import type { ThreadRuntimeState } from './types.ts'

type TaskEvent = 'background_tasks.changed' | 'session.exited'
type TaskAction = 'replace' | 'drain' | 'noop'
type Condition = 'incoming-null' | 'incoming-empty' | 'incoming-unchanged'
type Rule = { event: TaskEvent; when?: Condition; action: TaskAction }

/**
 * The order matters because the first match wins: the rule without a condition must come last for
 * its event. Empty lists are drained and so never stored by a replacement.
 */
const rules: readonly Rule[] = [
  { event: 'session.exited', action: 'drain' },
  // Null means that the host can't list the tasks at the moment. Keep the previous list then.
  { event: 'background_tasks.changed', when: 'incoming-null', action: 'noop' },
  { event: 'background_tasks.changed', when: 'incoming-empty', action: 'drain' },
  { event: 'background_tasks.changed', when: 'incoming-unchanged', action: 'noop' },
  { event: 'background_tasks.changed', action: 'replace' },
]

/** How a thread's list of background tasks changes, and what a request for a task's output returns. */
export const backgroundTaskReduce = {
  id: 'backgroundTaskReduce',
  specVersion: 3,
  events: ['background_tasks.changed', 'session.exited'],
  actions: ['replace', 'drain', 'noop'],
  kinds: ['command', 'other'],
  categories: ['command', 'monitor', 'tool', 'agent', 'workflow', 'other'],
  outputResult: {
    actionId: 'background-task.output.v1',
    fields: ['output', 'totalBytes', 'truncated'],
    maxOutputUtf16Length: TASK_OUTPUT_MAX_CHARS,
    maxTotalBytes: Number.MAX_SAFE_INTEGER,
  },
  rules,
} as const

type TasksState = Pick<ThreadRuntimeState, 'runtimeBackgroundTasksByThread'>

export function reduceBackgroundTasks(
  state: TasksState,
  threadId: string,
  event: TaskEvent,
  incoming: BackgroundTask[] | null,
): Partial<TasksState> {
  const byThread = state.runtimeBackgroundTasksByThread
  const previous = byThread[threadId]
  const holds = ({ when }: Rule) =>
    when === undefined ||
    (when === 'incoming-null' && incoming === null) ||
    (when === 'incoming-empty' && incoming?.length === 0) ||
    (when === 'incoming-unchanged' && taskListsEqual(previous, incoming))
  // A changed event with one new task fails the null, empty and unchanged conditions and ends at
  // `replace`. One with `[]` stops at `drain`.
  const action = backgroundTaskReduce.rules.find((rule) => rule.event === event && holds(rule))?.action

  // Without a previous list there is nothing to remove, so this falls through to the empty patch.
  if (action === 'drain' && previous) {
    const { [threadId]: _drained, ...others } = byThread
    return { runtimeBackgroundTasksByThread: others }
  }
  if (action === 'replace' && incoming) {
    // Copies the tasks one level deep. Nested objects such as `stopAction` are still shared with
    // the event.
    const tasks = incoming.map((task) => ({ ...task }))
    return { runtimeBackgroundTasksByThread: { ...byThread, [threadId]: tasks } }
  }
  return {}
}

function taskListsEqual(a: BackgroundTask[] | undefined, b: BackgroundTask[] | null): boolean {
  if (!a || !b) return !a && !b
  // Tasks are compared by position, so the same tasks in another order count as a change.
  return a.length === b.length && a.every((task, index) => tasksEqual(task, b[index]!))
}

/**
 * Fields that `===` can compare; the two actions are objects and are compared separately. A field
 * missing from both places is ignored, so an update that changes only that field would be dropped
 * as unchanged.
 */
const compared = [
  'taskId',
  'kind',
  'category',
  'description',
  'command',
  'startedAt',
  'lastProgressAt',
  'progress',
] as const satisfies (keyof BackgroundTask)[]

function tasksEqual(a: BackgroundTask, b: BackgroundTask): boolean {
  return (
    compared.every((field) => a[field] === b[field]) &&
    actionsEqual(a.stopAction, b.stopAction) &&
    actionsEqual(a.outputAction, b.outputAction)
  )
}

function actionsEqual(a: BackgroundTask['stopAction'], b: BackgroundTask['stopAction']): boolean {
  // A missing payload equals an empty one.
  return a?.id === b?.id && fieldsEqual(a?.payload ?? {}, b?.payload ?? {})
}

function fieldsEqual(a: Record<string, unknown>, b: Record<string, unknown>): boolean {
  const keys = Object.keys(a)
  // Checking for the key itself tells a key set to undefined from an absent one. Values are
  // compared one level deep, so a rebuilt nested object counts as different even if its content is
  // equal.
  return (
    keys.length === Object.keys(b).length &&
    keys.every((key) => Object.hasOwn(b, key) && Object.is(a[key], b[key]))
  )
}
