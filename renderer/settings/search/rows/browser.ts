import { getHostAgentStatusLists } from '../../../agents/statuses/hostAgentStatuses.ts'
import { msg } from '../../../frame/text/t.ts'
import { defineRows } from '../defineRows.ts'

/**
 * Whether the host gives its agents the browser tools. Without them, the rows for the agents' browser
 * permissions are hidden, because no other tools use these permissions.
 */
const hasBrowserTools = () =>
  getHostAgentStatusLists(undefined).windows.some(({ capabilities }) =>
    capabilities.builtInMcpServers?.includes('browser'),
  )

export const BROWSER_ROWS = defineRows('browser', {
  linkOpenTarget: {
    title: msg('Open links'),
    description: msg('Where links in threads and files open.'),
    keywords: 'url external internal',
    desktopOnly: true,
  },
  linkPresentationMode: {
    title: msg('Show opened links'),
    description: msg('Where the built-in browser appears.'),
    keywords: 'panel overlay',
    desktopOnly: true,
  },
  allowEval: {
    title: msg('Let agents run scripts in pages'),
    keywords: 'eval javascript evaluate permission',
    desktopOnly: true,
    isOffered: hasBrowserTools,
  },
  allowDataAccess: {
    title: msg('Let agents read page data'),
    keywords: 'cookies localstorage storage permission',
    desktopOnly: true,
    isOffered: hasBrowserTools,
  },
})
