import { mkdtemp } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { SharedSettings } from '../../renderer/contracts/settings/sharedSettings.ts'
import { PAIRING_LINK_KEYS } from '../../renderer/contracts/wire/names.ts'
import type { Scope } from '../../renderer/contracts/wire/scopes.ts'
import type { WindowNotice } from '../hostSignals.ts'
import type { KeyStore } from '../secrets/keyStore.ts'
import { startHost } from '../startHost.ts'
import { clearFolder } from './clearFolder.ts'
import { endsWithTests } from './leftovers.ts'
import { createTestClient, type TestClient } from './testClient.ts'
import { trustAllFolders } from './trustFolders.ts'

export type TestHost = {
  address: string
  dataDir: string
  /** Returns a new link that pairs a browser with the host. */
  pairingLink(): string
  /** A paired client with every permission. */
  client: TestClient
  /** Pairs another client with only these permissions. */
  pair(scopes: readonly Scope[]): Promise<TestClient>
  /** Calls a procedure like the desktop shell does, which can also call procedures without an HTTP route. */
  callAsWindow(name: string, payload?: unknown): Promise<unknown>
  /** Returns the stored settings, including credentials. */
  settings(): SharedSettings
  /** The notices that desktop windows have received. */
  notices: WindowNotice[]
  log: string[]
  /** Restarts the host with the same data at a new address. `meanwhile` may change the data. */
  restart(meanwhile?: () => void): Promise<void>
  stop(): Promise<void>
}

/**
 * Starts a whole host in this process, by default on a free port. The user trusts all folders. Its data is removed when it stops, unless
 * `dataDir` was given.
 */
export async function startTestHost(
  options: { dataDir?: string; port?: number; agentPath?: string; keyStore?: KeyStore } = {},
): Promise<TestHost> {
  trustAllFolders()
  const dataDir = options.dataDir ?? (await mkdtemp(join(tmpdir(), 'quorvane-host-')))
  const log: string[] = []
  const notices: WindowNotice[] = []
  const start = async () => {
    const started = await startHost({
      dataDir,
      port: options.port ?? 0,
      clientDir: fileURLToPath(new URL('../../dist/client', import.meta.url)),
      appVersion: '0.0.0-test',
      // Tests use only the simulated practice agent. Otherwise, each would start the real agents of this
      // machine.
      agentPath: options.agentPath ?? '',
      ...(options.keyStore && { keyStore: options.keyStore }),
      log: (area, message) => log.push(`[${area}] ${message}`),
    })
    started.context.signals.onWindowNotice((notice) => notices.push(notice))
    return started
  }
  let starting = start()
  const stop = endsWithTests(async () => {
    // A failed start has already been reported, and left nothing to close.
    const started = await starting.catch(() => undefined)
    await started?.close()
    if (!options.dataDir) clearFolder(dataDir)
  })
  let host = await starting
  const pairingToken = () =>
    new URLSearchParams(new URL(host.pairingLink()).hash.slice(1)).get(PAIRING_LINK_KEYS.token) ?? ''
  const testHost: TestHost = {
    address: host.address,
    dataDir,
    pairingLink: () => host.pairingLink(),
    client: await createTestClient(host.address, pairingToken()),
    pair: (scopes) => createTestClient(host.address, pairingToken(), scopes),
    callAsWindow: (name, payload) => host.procedures.call(name, payload),
    settings: () => host.context.settings.read(),
    notices,
    log,
    async restart(meanwhile) {
      await host.close()
      meanwhile?.()
      starting = start()
      host = await starting
      testHost.address = host.address
      testHost.client.address = host.address
    },
    stop,
  }
  return testHost
}
