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

export type TestHost = {
  address: string
  dataDir: string
  /** A fresh link, as a browser opens it. */
  pairingLink(): string
  /** A paired client with every permission. */
  client: TestClient
  /** One more client, with these permissions only. */
  pair(scopes: readonly Scope[]): Promise<TestClient>
  /** As the desktop shell calls: also procedures without a route. */
  callAsWindow(name: string, payload?: unknown): Promise<unknown>
  /** As they are stored, credentials included. */
  settings(): SharedSettings
  /** What desktop windows were told. */
  notices: WindowNotice[]
  /** What the host logged. */
  log: string[]
  /** Ends the host and starts it again on the same data, at a new address. Meanwhile that data can be touched. */
  restart(meanwhile?: () => void): Promise<void>
  stop(): Promise<void>
}

/** A whole host in this process, on a free port unless one is named, with data of its own that goes when it stops. */
export async function startTestHost(
  options: { dataDir?: string; port?: number; agentPath?: string; keyStore?: KeyStore } = {},
): Promise<TestHost> {
  const dataDir = options.dataDir ?? (await mkdtemp(join(tmpdir(), 'quorvane-host-')))
  const log: string[] = []
  const notices: WindowNotice[] = []
  const start = async () => {
    const started = await startHost({
      dataDir,
      port: options.port ?? 0,
      clientDir: fileURLToPath(new URL('../../dist/client', import.meta.url)),
      appVersion: '0.0.0-test',
      // Only the practice agent: those of this machine would start for every test.
      agentPath: options.agentPath ?? '',
      ...(options.keyStore && { keyStore: options.keyStore }),
      log: (area, message) => log.push(`[${area}] ${message}`),
    })
    started.context.signals.onWindowNotice((notice) => notices.push(notice))
    return started
  }
  let starting = start()
  const stop = endsWithTests(async () => {
    // A start that failed has said so to its caller, and left nothing to close.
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
