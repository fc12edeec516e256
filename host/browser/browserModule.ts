/*
 * Connects the browser to the host's clients through HTTP routes, procedures and socket messages.
 * Commands arrive by HTTP and are answered with the new state, while watching and input go over
 * sockets, to the mirror or to the agent vision. The module holds no tabs itself: the mirror and
 * the command handler both work on the one browser from the host context. What belongs to a socket
 * or a thread is released when that socket closes or that thread is removed.
 */
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import { BrowserCommandSchema, type BrowserCommand } from '../../renderer/contracts/wire/browserCommand.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { get, post } from '../http/route.ts'
import { browserProcedures } from './browserProcedures.ts'
import { mirroredState, mirrorPages } from './mirrorPages.ts'
import { createSavedPasswords } from './savedPasswords.ts'

/** The browser whose pages are shown in desktop windows and mirrored to other clients. */
export function createBrowserModule({ browser, signals, secrets }: HostContext): HostModule {
  const mirror = mirrorPages(browser)
  // The callback tells the browser's listeners that the credentials have changed, so this helper
  // needs no knowledge of who shows them.
  const passwords = createSavedPasswords(secrets, () => browser.tell({ type: 'credentials-updated' }))
  // Computed anew on each call, so that the state route and the reply to a command both describe
  // the browser as it is at that moment.
  const state = () => ({ state: mirroredState(browser) })
  signals.onThreadRemoved((threadId) => {
    browser.vision.forget(threadId)
    // The signal's handler doesn't wait for this cleanup, so a failure has no caller to go to and
    // is ignored here.
    ignoreFailure(browser.forgetThread(threadId))
  })
  return {
    capabilities: { agentVision: { versions: [1] } },
    // Pages show the user's accounts, and their addresses may contain login tokens, so only clients that may
    // operate the host can see them.
    routes: [
      // Clients that may only watch get an empty answer instead of an error, because they poll this route.
      get('/api/threads/:threadId/agent-vision', 'session:read', ({ params, query, session }) =>
        session.scopes.includes('session:operate')
          ? browser.vision.read(params.threadId, query.get('preview') === '1')
          : undefined,
      ),
      get('/api/browser/state', 'session:operate', state),
      post('/api/browser/command', 'session:operate', '4 MB', BrowserCommandSchema, async ({ body }) => {
        // Awaited before the state is read, so that the reply already reflects the command. If the
        // command fails, the error is passed on and no state is returned.
        await runCommand(body)
        return state()
      }),
    ],
    procedures: browserProcedures(browser, passwords),
    socketMessages: [
      {
        type: 'browser-watch',
        scope: 'session:operate',
        handle: (socket, watched) => mirror.watch(socket, watched),
      },
      { type: 'browser-unwatch', scope: 'session:operate', handle: (socket) => mirror.unwatch(socket) },
      {
        type: 'browser-input',
        scope: 'session:operate',
        handle: (socket, { input }) => mirror.input(socket, input),
      },
      {
        type: 'agent-vision-watch',
        scope: 'session:operate',
        handle: (socket, { threadId, watchId }) => browser.vision.watch(socket, threadId, watchId),
      },
      {
        type: 'agent-vision-unwatch',
        scope: 'session:operate',
        // A vision watch is ended by the id that came with its watch message, while a mirror watch
        // is ended by its socket alone.
        handle: (socket, { watchId }) => browser.vision.unwatch(socket, watchId),
      },
    ],
    // A client that loses its connection sends no unwatch messages, so both kinds of watches are
    // ended here.
    socketClosed(socket) {
      mirror.unwatch(socket)
      browser.vision.socketClosed(socket)
    },
    close: () => browser.close(),
  }

  // Runs one command on the browser. The results differ by kind and aren't used by the route,
  // which waits only for completion or failure. New tabs and navigations are marked as coming from
  // the mirror.
  async function runCommand(command: BrowserCommand): Promise<unknown> {
    switch (command.kind) {
      case 'create-tab':
        return browser.open(command.url, { by: 'mirror' })
      case 'navigate':
        return browser.navigate(command.tabId, command.url, 'mirror')
      case 'close-tab':
        return browser.closeUnlessAsked(command.tabId)
      case 'activate-tab':
        return browser.activate(command.tabId)
      case 'move-tab':
        return browser.move(command.tabId, command.targetTabId, command.position)
      case 'back':
        // Moving through the history and reloading are methods of the page and not of the browser,
        // so the tab's page must be obtained first.
        return (await browser.page(command.tabId)).back()
      case 'forward':
        return (await browser.page(command.tabId)).forward()
      case 'reload':
        return (await browser.page(command.tabId)).reload()
    }
  }
}
