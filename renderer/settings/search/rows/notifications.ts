/*
 * Describes the rows that control when and how the user is notified. The rows for single events
 * don't depend on the main switch, so they can be found while notifications are off.
 */
import { msg } from '../../../frame/text/t.ts'
import { defineRows } from '../defineRows.ts'

/**
 * The event rows share the keyword `notify`, because titles such as "Done" and "Error" don't say
 * what they belong to. The terminal row is the only one with a flag and is hidden in a remote
 * session.
 */
export const NOTIFICATION_ROWS = defineRows('notifications', {
  enableNotifications: {
    title: msg('Notifications'),
    description: msg('Tell me when a thread finishes, fails or needs me.'),
    keywords: 'enable alerts',
  },
  playNotificationSound: {
    title: msg('Play a sound'),
    description: msg("Uses the system's notification sound."),
    keywords: 'mute silent',
  },
  showNotifications: {
    title: msg('Show notifications'),
    description: msg('Never for the thread that you are looking at.'),
    keywords: 'focus background',
  },
  notifyDone: { title: msg('Done'), description: msg('A thread has finished its work.'), keywords: 'notify' },
  notifyNeedsAttention: {
    title: msg('Needs attention'),
    description: msg('A thread is waiting for your approval or answer.'),
    keywords: 'notify',
  },
  notifyError: { title: msg('Error'), description: msg('A thread has failed.'), keywords: 'notify' },
  notifyL2Cli: {
    title: msg('Agents in a terminal'),
    description: msg('Also notify for agents that run as a command-line program.'),
    keywords: 'cli',
    desktopOnly: true,
  },
})
