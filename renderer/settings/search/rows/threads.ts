/*
 * Describes the rows of the threads page for the settings search. Several descriptions state the
 * unit and the meaning of 0, which differ by row: unloading counts minutes and archiving counts
 * days, where 0 turns them off, while 0 means no limit for the maximums. These texts have to
 * change along with the behavior of the settings.
 */
import { msg } from '../../../frame/text/t.ts'
import { defineRows } from '../defineRows.ts'

/**
 * The rows with desktopOnly are the ones that a remote session doesn't list. Those without it,
 * such as followUpBehavior and confirmThreadDelete, stay findable there. The flag belongs to the
 * single row, so a new row without it is offered in both kinds of window.
 */
export const THREADS_ROWS = defineRows('threads', {
  followUpBehavior: {
    title: msg('Message to a busy agent'),
    description: msg('Steer the running turn, or wait in the queue until it ends.'),
    keywords: 'follow-up',
  },
  unloadIdleThreadsAfter: {
    title: msg('Unload idle threads after'),
    description: msg(
      'Minutes until an idle agent is stopped to free memory. It starts again with your next message. 0 turns this off.',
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
    description: msg("A deleted thread can't be restored."),
    keywords: 'confirm',
  },
  maxActiveAgentSessions: {
    title: msg('Maximum running agents'),
    description: msg(
      "Idle agents are stopped to make room for new ones. If none is idle, a new agent can't start. 0 means no limit.",
    ),
    keywords: 'limit sessions resources',
    desktopOnly: true,
  },
  maxActiveTerminalShells: {
    title: msg('Maximum terminals'),
    description: msg('Beyond this, no new shell starts. 0 means no limit.'),
    keywords: 'limit resources',
    desktopOnly: true,
  },
  maxActiveGenerationHelpers: {
    title: msg('Maximum writing agents'),
    description: msg('Agents that write titles and commit messages. 0 means no limit.'),
    keywords: 'limit generation resources',
    desktopOnly: true,
  },
})
