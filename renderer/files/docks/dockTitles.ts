/*
 * Gives each dock id its heading as a translatable message, which users of the table pass through
 * `t`; the `Record` type makes a missing id a compile error.
 */
import type { ThreadDockId } from '../../contracts/settings/threadDocksOrder.ts'
import { type Message, msg } from '../../frame/text/t.ts'

export const DOCK_TITLES: Record<ThreadDockId, Message> = {
  vision: msg('What the agent sees'),
  goal: msg('Goal'),
  plan: msg('Plan'),
  agents: msg('Agents'),
  backgroundTasks: msg('Background tasks'),
  images: msg('Images'),
  files: msg('Files'),
  artifacts: msg('Artifacts'),
  info: msg('Thread info'),
  context: msg('Context'),
  usage: msg('Usage'),
}
