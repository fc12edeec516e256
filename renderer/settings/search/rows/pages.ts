import { msg } from '../../../frame/text/t.ts'
import { isCompactLayout } from '../../../runtime/values/viewport.ts'
import { defineRows } from '../defineRows.ts'

/*
 * Search entries that lead to a whole page. A page needs one only if searching for its name finds none of its
 * rows.
 */

export const PAGE_ROWS = {
  ...defineRows('workspaces', {
    workspaces: {
      title: msg('Workspaces'),
      description: msg(
        'The sidebar shows the projects of one workspace at a time, and projects without a workspace.',
      ),
      keywords: 'group',
    },
  }),
  ...defineRows('audio', { audio: { title: msg('Audio') } }),
  ...defineRows('privacy', {
    privacy: { title: msg('Privacy'), description: msg('What Quorvane may send to its developers.') },
  }),
  ...defineRows('usage', {
    usage: {
      title: msg('Usage'),
      description: msg('What your agents have used on this machine, and what their plans still allow.'),
    },
  }),
  ...defineRows('archived', {
    archived: {
      title: msg('Archived threads'),
      description: msg('Restore or delete threads'),
    },
  }),
  ...defineRows('acpRegistry', {
    agentRegistry: {
      title: msg('Agent registry'),
      description: msg(
        'Install and update agents: those that Quorvane knows, and any that speak the Agent Client Protocol.',
      ),
      keywords: 'acp add download',
    },
  }),
  ...defineRows('import', {
    import: {
      title: msg('Import'),
      description: msg('Continue conversations that you had with your agents outside Quorvane.'),
      keywords: 'sessions history',
    },
  }),
  ...defineRows('remoteAccess', {
    remoteAccess: {
      title: msg('Remote access'),
      description: msg('Use your projects and threads from other devices.'),
      keywords: 'pair phone browser qr code link lan tailscale',
    },
  }),
  ...defineRows('remoteServers', {
    hosts: {
      title: msg('Hosts'),
      description: msg('Other machines whose projects and threads you see here.'),
      keywords: 'pair servers connections ssh',
      // On a phone, the settings don't list the hosts. The list of threads links to them instead.
      isOffered: () => !isCompactLayout(),
    },
  }),
}
