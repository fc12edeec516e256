import { msg } from '../../../frame/text/t.ts'
import { remoteServers } from '../../../remote/servers/state.ts'
import { isRemoteHttpWebsocketTransport } from '../../../runtime/clientRuntime.ts'
import { defineRows } from '../defineRows.ts'

export const AGENTS_GENERAL_ROWS = defineRows('agentsGeneral', {
  visibleModels: {
    title: msg('Visible models'),
    description: msg('Choose which models appear in the model menus.'),
    keywords: 'hide show picker',
  },
  modelOrder: {
    title: msg('Order of agents'),
    description: msg('Drag agents to change their order in menus.'),
    keywords: 'providers sort reorder update version',
  },
  providerOrderLock: {
    title: msg('Same order on all machines'),
    keywords: 'agents providers sync',
    // Offered only if there is another host that isn't offline. In a browser, the page's own host is one of
    // these hosts, so don't count it.
    isOffered: () =>
      Object.values(remoteServers.getState().runtime).filter(({ status }) => status !== 'offline').length >
      (isRemoteHttpWebsocketTransport() ? 1 : 0),
  },
})
