import type { CreateTerminalRequest } from '@agentclientprotocol/sdk/unstable'
import type { BackgroundTask } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import { TASK_OUTPUT_MAX_CHARS } from '../../renderer/contracts/wire/limits.ts'
import { HostError } from '../http/hostError.ts'
import type { AgentCommands } from '../terminals/agentCommands.ts'

/**
 * Work that outlives its turn: commands that the host runs for an agent, such as
 * a server, and the agent's own tasks.
 */
export type BackgroundCommands = {
  /** Runs a command for the agent and tracks it. */
  create(request: CreateTerminalRequest): { terminalId: string }
  /** Call at the end of a turn. Commands that are still running become background tasks. */
  endTurn(): void
  /** Replaces the list of tasks that the agent runs by itself. */
  noteOwn(tasks: BackgroundTask[]): void
  /** Runs an action that a background task offers, such as stopping it. */
  act(actionId: string, payload: Record<string, unknown> | undefined): Record<string, unknown>
}

const isWorkflow = ({ category }: BackgroundTask) => category === 'workflow'

const STOP = 'background-task.stop.v1'
const OUTPUT = 'background-task.output.v1'

/** What users can do with a background task. */
export const taskActions = (taskId: string): Pick<BackgroundTask, 'stopAction' | 'outputAction'> => ({
  stopAction: { id: STOP, payload: { taskId } },
  outputAction: { id: OUTPUT, payload: { taskId } },
})

type TaskControls = {
  stop(taskId: string): void
  output(taskId: string): { output: string; truncated: boolean }
}

/** Stops a background task, or returns its output. Throws if the task has ended. */
export function actOnTask(
  running: { has(taskId: string): boolean },
  controls: TaskControls,
  actionId: string,
  payload: Record<string, unknown> | undefined,
): Record<string, unknown> {
  const taskId = payload?.taskId
  if (actionId !== STOP && actionId !== OUTPUT) {
    throw new HostError(404, 'action_not_found', "This agent doesn't support that action.")
  }
  if (typeof taskId !== 'string' || !running.has(taskId)) {
    throw new HostError(404, 'task_not_found', 'This task has ended.')
  }
  if (actionId === STOP) {
    controls.stop(taskId)
    return {}
  }
  const { output, truncated } = controls.output(taskId)
  return {
    output: output.slice(-TASK_OUTPUT_MAX_CHARS),
    totalBytes: Buffer.byteLength(output),
    truncated: truncated || output.length > TASK_OUTPUT_MAX_CHARS,
  }
}

/**
 * Tracks the background work of an agent. Its workflows can't be stopped one by one: `stopWorkflows` ends
 * everything that the agent has started.
 */
export function trackBackgroundCommands(
  commands: AgentCommands,
  onChange: (tasks: BackgroundTask[]) => void,
  stopWorkflows: () => void,
): BackgroundCommands {
  const running = new Map<string, BackgroundTask>()
  let shown: BackgroundTask[] = []
  let own: BackgroundTask[] = []

  function show(tasks: BackgroundTask[]): void {
    if (tasks.length === shown.length) return
    shown = tasks
    onChange([...tasks, ...own])
  }

  function forget(taskId: string): void {
    running.delete(taskId)
    show(shown.filter((task) => task.taskId !== taskId))
  }

  return {
    create(request) {
      const { terminalId: taskId } = commands.create(request)
      const command = [request.command, ...(request.args ?? [])].join(' ')
      running.set(taskId, {
        taskId,
        kind: 'command',
        category: 'command',
        description: command,
        command,
        startedAt: Date.now(),
        ...taskActions(taskId),
      })
      void commands.waitForExit(taskId).then(() => forget(taskId))
      return { terminalId: taskId }
    },
    endTurn: () => show([...running.values()]),
    noteOwn(tasks) {
      const isOnly = tasks.filter(isWorkflow).length === 1
      own = tasks.map((task) =>
        isOnly && isWorkflow(task) ? { ...task, stopAction: taskActions(task.taskId).stopAction } : task,
      )
      onChange([...shown, ...own])
    },
    act(actionId, payload) {
      if (
        actionId === STOP &&
        own.some(({ taskId, stopAction }) => stopAction && taskId === payload?.taskId)
      ) {
        stopWorkflows()
        return {}
      }
      const controls = {
        stop: (taskId: string) => commands.kill(taskId),
        output: (taskId: string) => commands.output(taskId),
      }
      return actOnTask(running, controls, actionId, payload)
    },
  }
}
