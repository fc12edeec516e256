import { msg } from '../../../frame/text/t.ts'
import { defineRows } from '../defineRows.ts'

export const THREADS_ROWS = defineRows('threads', {
  followUpBehavior: {
    title: msg('Message to a busy agent'),
    description: msg('Steer the running turn, or wait in the queue until it ends.'),
    keywords: 'follow-up',
  },
  unloadIdleThreadsAfter: {
    title: msg('Unload idle threads after'),
    description: msg(
      'Minutes until an unused agent is ended to free memory. It comes back with your next message. 0 turns this off.',
    ),
    keywords: 'stale',
    desktopOnly: true,
  },
  autoArchiveDoneAfter: {
    title: msg('Archive done threads after'),
    description: msg('Days until a thread marked as done is archived. 0 turns this off.'),
    keywords: 'auto',
  },
  markDoneOnPrMerge: {
    title: msg('Mark as done when merged'),
    description: msg('A thread is done once its pull request is merged.'),
    keywords: 'pr',
    desktopOnly: true,
  },
  defaultThreadRemoval: {
    title: msg('Removing a thread'),
    description: msg("What the button on a thread's row does."),
    keywords: 'archive delete',
    desktopOnly: true,
  },
  confirmThreadDelete: {
    title: msg('Ask before deleting a thread'),
    description: msg("A deleted thread can't be brought back."),
    keywords: 'confirm',
  },
  maxActiveAgentSessions: {
    title: msg('Agents at once'),
    description: msg('Idle agents make room for new ones; beyond that, a start is refused. 0 is no limit.'),
    keywords: 'limit sessions resources',
    desktopOnly: true,
  },
  maxActiveTerminalShells: {
    title: msg('Terminals at once'),
    description: msg('Beyond this, no new shell starts. 0 is no limit.'),
    keywords: 'limit resources',
    desktopOnly: true,
  },
  maxActiveGenerationHelpers: {
    title: msg('Writing helpers at once'),
    description: msg('Agents that write titles and commit messages. 0 is no limit.'),
    keywords: 'limit generation resources',
    desktopOnly: true,
  },
})
