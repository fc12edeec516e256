import { existsSync, mkdirSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { Server as SecureServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { dirname, join } from 'node:path'
import { PAIRING_LINK_KEYS, SOCKET_TICKET_LIFETIME_MS } from '../renderer/contracts/wire/names.ts'
import { createRemoteAccess } from './access/remoteAccess.ts'
import { createEmbeddedBrowser } from './browser/embeddedBrowser.ts'
import { createCatalogRoutes } from './catalog/catalogRoutes.ts'
import { agentSearchPath } from './agents/agentSearchPath.ts'
import { createDeviceSessions } from './devices/deviceSessions.ts'
import { createEventHub } from './events/eventHub.ts'
import { noteRun } from './events/refuseOvertaken.ts'
import { serveEventSockets } from './events/eventSockets.ts'
import { followMovedFolder } from './files/followMovedFolder.ts'
import type { HostContext, HostLog } from './hostContext.ts'
import type { CreateHostModule } from './hostModule.ts'
import { createHostSignals } from './hostSignals.ts'
import { createCommandReceipts } from './http/commandReceipts.ts'
import { createDiscoveryRoutes } from './http/discoveryRoute.ts'
import { joinProcedures, joinSocketMessages } from './http/hostTables.ts'
import { createOwnProcedures, type OwnProcedures } from './http/ownProcedures.ts'
import { createLaterAnswers } from './http/laterAnswers.ts'
import { MAX_HEADER_SIZE } from './http/maxHeaderSize.ts'
import { createProcedureRoute } from './http/procedureRoute.ts'
import { createHostNames } from './http/requestGuards.ts'
import { createRequestHandler } from './http/requestHandler.ts'
import { createRouteTable } from './http/routeTable.ts'
import { createPageServer } from './http/servePage.ts'
import type { Session } from './http/session.ts'
import { createSessionRoutes } from './http/sessionRoutes.ts'
import { createSessions, type Invitation } from './http/sessions.ts'
import { createTickets } from './http/tickets.ts'
import { createUploadedBodies } from './http/uploadedBodies.ts'
import { createMcpService } from './mcp/mcpService.ts'
import { modules as moduleList } from './modules.ts'
import type { KeyStore } from './secrets/keyStore.ts'
import { openSecretStore } from './secrets/secretStore.ts'
import { createSettingsStore } from './settings/settingsStore.ts'
import { createCatalog } from './store/catalog.ts'
import { DAMAGED, writeIfRoom } from './store/diskFailure.ts'
import { openStore } from './store/openStore.ts'

export type HostOptions = {
  dataDir: string
  /** 0 selects any free port. */
  port: number
  /** The folder of the built client. */
  clientDir: string
  appVersion: string
  /** The folders in which to look for agents. Defaults to PATH and the usual folders of installers. */
  agentPath?: string
  /** Replaces the host's modules in tests. */
  modules?: readonly CreateHostModule[]
  /**
   * Stores the key that encrypts the secrets. Without it, as in most tests, they are stored as plain text.
   */
  keyStore?: KeyStore
  log: HostLog
}

export type RunningHost = {
  /** Has no trailing slash. */
  address: string
  /**
   * Creates a link that pairs a browser or one of this machine's windows. It works once, for a few minutes.
   */
  pairingLink(invitation?: Partial<Invitation>): string
  /**
   * Allows other devices to connect until the host ends. Returns a function that
   * creates pairing links for them.
   */
  openToNetwork(): Promise<() => string>
  /**
   * All procedures of the host, even those that other devices can't call. For the desktop shell, which runs
   * in the same process.
   */
  procedures: OwnProcedures
  context: Pick<HostContext, 'settings' | 'catalog' | 'events' | 'signals' | 'browser'>
  close(): Promise<void>
}

/** Opens the data, creates the modules and starts listening. */
export async function startHost(options: HostOptions): Promise<RunningHost> {
  const { dataDir, port, clientDir, appVersion, log } = options
  makeFolder(dataDir)
  const events = createEventHub()
  const store = openStore(join(dataDir, 'quorvane.sqlite'), {
    onForeignLog: (path) =>
      log('store', `quorvane.sqlite is a backup. The log of the file before it was kept as ${path}.`),
    onDamage: () => events.publish({ type: 'data-damaged', reason: DAMAGED }),
  })
  writeIfRoom(() => noteRun(store, events.epoch))
  followMovedFolder(store, dataDir)
  const secrets = await openSecretStore(dataDir, options.keyStore)
  const signals = createHostSignals()
  const settings = createSettingsStore(store)
  const agentPath = options.agentPath ?? agentSearchPath()
  const host: HostContext = {
    dataDir,
    appVersion,
    agentPath,
    store,
    catalog: createCatalog(store),
    settings,
    secrets,
    mcp: createMcpService({ secrets, appVersion, dataDir }),
    events,
    signals,
    browser: createEmbeddedBrowser({ dataDir, store, signals, settings }),
    devices: createDeviceSessions({ agentPath, signals }),
    sessions: createSessions(store),
    log,
  }
  const { sessions } = host
  const names = createHostNames()
  const access = createRemoteAccess(host, { port: port && port + 1, names, serve })
  const bodies = createUploadedBodies(dataDir)
  const modules = [
    ...(options.modules ?? moduleList).map((create) => create(host)),
    access.module,
    bodies.module,
  ]
  const tickets = createTickets<Session>({ lifetimeMs: SOCKET_TICKET_LIFETIME_MS, once: true })
  const procedures = joinProcedures(modules)
  const later = createLaterAnswers(events)
  const routes = createRouteTable([
    ...createSessionRoutes(sessions, tickets),
    ...createDiscoveryRoutes(host, modules),
    ...createCatalogRoutes(host, modules),
    createProcedureRoute(procedures),
    later.route,
    ...modules.flatMap((module) => module.routes ?? []),
  ])
  const answer = createRequestHandler({
    routes,
    sessions,
    receipts: createCommandReceipts(store),
    later,
    bodies,
    servePage: createPageServer(clientDir),
    passThroughs: modules.flatMap(({ passThrough }) => passThrough ?? []),
    names,
    log,
  })
  const sockets = serveEventSockets({
    events,
    names,
    sessions,
    tickets,
    messages: joinSocketMessages(modules),
    modules,
  })

  function serve(server: Server | SecureServer) {
    server.on('request', answer).on('upgrade', sockets.upgrade)
    // Node's default of 5 seconds lets a busy client reuse a connection just as it closes, which fails the
    // request.
    server.keepAliveTimeout = 65_000
    server.headersTimeout = 10_000
    // Node's default of 5 minutes would interrupt large uploads over slow connections.
    server.requestTimeout = 60 * 60_000
  }
  const server = createServer({ connectionsCheckingInterval: 5_000, maxHeaderSize: MAX_HEADER_SIZE })
  serve(server)

  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(port, '127.0.0.1', resolve)
  })
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  await access.start(address)
  return {
    address,
    pairingLink: (invitation) =>
      `${address}/#${PAIRING_LINK_KEYS.token}=${sessions.issuePairingToken(invitation)}`,
    openToNetwork: access.openForThisRun,
    procedures: createOwnProcedures(procedures),
    context: host,
    async close() {
      void sockets.close()
      const closed = new Promise((resolve) => server.close(resolve))
      server.closeAllConnections()
      await closed
      for (const module of modules) await module.close?.()
      // Wait for the event sockets of other devices. `server.close` above doesn't cover them, because they
      // belong to another server.
      await sockets.close()
      store.close()
    },
  }
}

/**
 * Creates the folder level by level. Node's `recursive` option never returns on file systems that
 * report ENOENT for new folders.
 */
function makeFolder(path: string): void {
  if (existsSync(path)) return
  makeFolder(dirname(path))
  mkdirSync(path, { mode: 0o700 })
}
