/*
 * Checks when a workflow that the agent runs by itself gets a stop action. The tracker is fed
 * through `noteOwn`, its result is read from the last `onChange` call, and the offered action goes
 * back in through `act`.
 */
import { expect, it, vi } from 'vitest'
import type { BackgroundTask } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { AgentCommands } from '../terminals/agentCommands.ts'
import { trackBackgroundCommands } from './backgroundCommands.ts'

const task = (taskId: string, category: BackgroundTask['category']): BackgroundTask => ({
  taskId,
  kind: 'other',
  category,
  description: taskId,
})

it("offers to stop an agent's workflow, unless that would also stop other workflows", () => {
  const onChange = vi.fn<(tasks: BackgroundTask[]) => void>()
  const stopWorkflows = vi.fn()
  const background = trackBackgroundCommands({} as AgentCommands, onChange, stopWorkflows)
  background.noteOwn([task('review', 'workflow'), task('server', 'command')])
  const [review, server] = onChange.mock.lastCall![0]
  expect(server).not.toHaveProperty('stopAction')
  background.act(review!.stopAction!.id, review!.stopAction!.payload)
  expect(stopWorkflows).toHaveBeenCalledOnce()

  background.noteOwn([task('review', 'workflow'), task('migrate', 'workflow')])
  expect(onChange.mock.lastCall![0].some(({ stopAction }) => stopAction)).toBe(false)
  // The action's id is still valid, but `act` looks for the task in the latest list. No entry
  // there has a `stopAction` now, and no command is running, so it throws.
  expect(() => background.act(review!.stopAction!.id, { taskId: 'review' })).toThrow()
})
