import type { Server } from 'node:https'
import { hostname } from 'node:os'
import { parseHttpUrl } from '../../renderer/contracts/helpers/parseUrl.ts'
import type { RemoteAccessPairingInfo } from '../../renderer/contracts/records/hosts/remoteAccess.ts'
import type { SharedSettings } from '../../renderer/contracts/settings/sharedSettings.ts'
import { PAIRING_LINK_KEYS, PAIRING_TOKEN_LIFETIME_MS } from '../../renderer/contracts/wire/names.ts'
import { SCOPE_PRESETS } from '../../renderer/contracts/wire/scopes.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { HostError } from '../http/hostError.ts'
import { procedure } from '../http/procedure.ts'
import type { HostNames } from '../http/requestGuards.ts'
import { saveSettings } from '../settings/saveSettings.ts'
import { findAddresses } from './addresses.ts'
import { openCertificate } from './certificate.ts'
import { openNetworkServer, type NetworkServer } from './networkServer.ts'
import { createTailscale } from './tailscale.ts'

export type RemoteAccess = {
  module: HostModule
  /**
   * Opens the host to other devices if the user's settings say so. `address` is the host's loopback address.
   */
  start(address: string): Promise<void>
  /**
   * Opens the host to other devices until the host exits. Resolves to a function that returns a pairing link.
   */
  openForThisRun(): Promise<() => string>
}

type Options = {
  /** The port for other devices. 0 picks any free one. */
  port: number
  names: HostNames
  /** Attaches the host's request handlers to the server. */
  serve(server: Server): void
}

type Invitation = { role: 'operator' | 'viewer'; credential: string; expiresAt: number }
type Open = { server: NetworkServer | undefined; fingerprint: string }

/** Lets other devices pair and connect, and lists the paired ones. Off until the user enables it. */
export function createRemoteAccess(host: HostContext, { port, names, serve }: Options): RemoteAccess {
  const { settings, sessions, signals, log } = host
  const connected = new Set<string>()
  let loopback = new URL('http://127.0.0.1')
  let open: Open | undefined
  let isOpening = false
  /** Why the last attempt to open the host to other devices failed. */
  let failure: (Error & { code?: string }) | undefined
  let invitation: Invitation | undefined
  /**
   * The last change that opens or closes remote access. Changes run one after the other, because two servers
   * can't listen on the same port.
   */
  let switching = Promise.resolve()
  const tailscale = createTailscale(host.agentPath, () => Number(loopback.port))
  let tailscaleUrl: string | undefined

  const change = (patch: Partial<SharedSettings>) => {
    const stored = settings.read()
    const isNews = Object.entries(patch).some(([key, value]) => stored[key as keyof SharedSettings] !== value)
    if (isNews) saveSettings(host, { ...stored, ...patch })
  }
  const tell = () => signals.notifyWindows({ name: 'onRemoteAccessPairingChanged', value: info() })

  function admitNames() {
    const advertised = parseHttpUrl(settings.read().remoteAccessAdvertisedUrl)?.hostname
    const served = tailscaleUrl && new URL(tailscaleUrl).hostname
    const own = hostname()
    names.admit([advertised, served, own, own && `${own}.local`].filter((name) => name !== undefined))
  }

  async function openDoor({ isForNetwork }: { isForNetwork: boolean }) {
    isOpening = true
    failure = undefined
    tell()
    try {
      const certificate = await openCertificate(host.dataDir)
      if (open?.server && !isForNetwork) {
        open.server.close()
        open = undefined
      }
      const server = isForNetwork
        ? (open?.server ?? (await openNetworkServer({ certificate, port, serve })))
        : undefined
      open = { server, fingerprint: certificate.fingerprint }
      admitNames()
      if (settings.read().remoteAccessTailscaleHttps) void readTailscale().then(tell)
    } catch (error) {
      failure = error as Error
      throw error
    } finally {
      isOpening = false
    }
  }

  function closeDoor() {
    open?.server?.close()
    open = undefined
    names.close()
    if (invitation) sessions.withdrawPairingToken(invitation.credential)
    invitation = undefined
  }

  function inOrder(work: () => Promise<void> | void): Promise<RemoteAccessPairingInfo> {
    const done = switching.then(work)
    switching = done.catch(() => undefined)
    return done.then(info).finally(tell)
  }

  function invite(role: Invitation['role'] = 'operator'): Invitation {
    if (invitation) sessions.withdrawPairingToken(invitation.credential)
    const credential = sessions.issuePairingToken({ scopes: SCOPE_PRESETS[role] })
    invitation = { role, credential, expiresAt: Date.now() + PAIRING_TOKEN_LIFETIME_MS }
    return invitation
  }

  function addresses() {
    const { lan, tailnet } = findAddresses()
    const server = open?.server
    const secure = (name: string | undefined) => name && server && `https://${name}:${server.port}`
    return {
      advertised: parseHttpUrl(settings.read().remoteAccessAdvertisedUrl)?.origin,
      lan: secure(lan),
      tailnet: secure(tailnet),
      tailscale: tailscaleUrl,
    }
  }

  function info(): RemoteAccessPairingInfo {
    if (isOpening) return { status: 'starting' }
    if (!open) {
      // Report the failure only while remote access is enabled in the settings. Otherwise, the call that
      // tried to enable it has already reported it.
      if (!failure || !settings.read().remoteAccessEnabled) return { status: 'disabled' }
      const { code, message } = failure
      return { status: 'disabled', failure: { ...(code && { code }), message } }
    }
    const { advertised, lan, tailnet, tailscale } = addresses()
    const local = loopback.origin
    const httpBaseUrl = advertised ?? local
    const current = invitation && invitation.expiresAt > Date.now() ? invitation : invite(invitation?.role)
    return {
      status: 'ready',
      httpBaseUrl,
      localHttpBaseUrl: local,
      loopbackHttpBaseUrl: local,
      ...(lan && { lanHttpBaseUrl: lan }),
      ...(tailnet && { tailnetHttpBaseUrl: tailnet }),
      ...(tailscale && { tailscaleHttpBaseUrl: tailscale }),
      wsBaseUrl: httpBaseUrl.replace(/^http/, 'ws'),
      pairingUrl: pairingLink(lan ?? tailnet ?? httpBaseUrl, current.credential),
      pairingExpiresAt: new Date(current.expiresAt).toISOString(),
      pairingRole: current.role,
      sessions: sessions.listDevices().map(({ id, label, device, scopes, expiresAt, lastConnectedAt }) => ({
        id,
        ...(label && { label }),
        ...(device && { deviceType: device }),
        role: scopes.includes('session:operate') ? 'operator' : 'viewer',
        expiresAt: new Date(expiresAt).toISOString(),
        connected: connected.has(id),
        ...(lastConnectedAt !== null && { lastConnectedAt: new Date(lastConnectedAt).toISOString() }),
      })),
    }
  }

  /**
   * Returns a pairing link. It only contains the certificate's fingerprint if it leads to the host's own
   * server, because a proxy in front of the host has another certificate.
   */
  function pairingLink(base: string, credential: string): string {
    const isOwn = open?.server !== undefined && new URL(base).port === String(open.server.port)
    const fragment = new URLSearchParams({
      [PAIRING_LINK_KEYS.token]: credential,
      ...(isOwn && { [PAIRING_LINK_KEYS.certFingerprint]: open!.fingerprint }),
    })
    return `${base}/#${fragment}`
  }

  async function readTailscale() {
    const status = await tailscale.status()
    if (tailscaleUrl !== status.httpsUrl) {
      tailscaleUrl = status.httpsUrl
      if (open) admitNames()
    }
    return status
  }

  sessions.onPaired((credential) => {
    if (credential === invitation?.credential) invite(invitation.role)
    if (open) tell()
  })
  const tellWhileOpen = () => open && tell()

  return {
    async start(address) {
      loopback = new URL(address)
      const { remoteAccessEnabled, remoteAccessLanEnabled } = settings.read()
      if (!remoteAccessEnabled) return
      await inOrder(() => openDoor({ isForNetwork: remoteAccessLanEnabled })).catch((error: Error) =>
        log('access', `Other devices can't reach this host: ${error.message}`),
      )
    },
    async openForThisRun() {
      await inOrder(() => openDoor({ isForNetwork: true }))
      return () => {
        const { advertised, tailscale, lan, tailnet } = addresses()
        const base = advertised ?? tailscale ?? lan ?? tailnet ?? `https://localhost:${open?.server?.port}`
        return pairingLink(base, sessions.issuePairingToken())
      }
    },
    module: {
      sessionConnected(id) {
        connected.add(id)
        sessions.noteConnection(id)
        tellWhileOpen()
      },
      sessionDisconnected(id) {
        connected.delete(id)
        sessions.noteConnection(id)
        tellWhileOpen()
      },
      close: closeDoor,
      procedures: [
        procedure('getRemoteAccessPairing', info),
        procedure('setRemoteAccessEnabled', ({ enabled }) =>
          inOrder(async () => {
            if (enabled) await openDoor({ isForNetwork: true })
            else closeDoor()
            change({ remoteAccessEnabled: enabled, remoteAccessLanEnabled: enabled })
          }),
        ),
        // Disabling LAN access keeps remote access open, but only for proxies on this machine.
        procedure('setRemoteAccessLanEnabled', ({ enabled }) =>
          inOrder(async () => {
            if (enabled || open) await openDoor({ isForNetwork: enabled })
            change({ remoteAccessLanEnabled: enabled, ...(enabled && { remoteAccessEnabled: true }) })
          }),
        ),
        procedure('refreshRemoteAccessPairing', ({ preset }) => {
          if (open) {
            invite(preset)
            // Another window may still show the previous pairing link, which is invalid now, so send the new
            // one.
            tell()
          }
          return info()
        }),
        procedure('revokeRemoteAccessSession', ({ sessionId }) => {
          const revoked = sessions.revoke(sessionId)
          tellWhileOpen()
          return { revoked }
        }),
        procedure('setRemoteAccessAdvertisedUrl', ({ url }) => {
          const address = parseHttpUrl(url)
          if (url !== '' && address?.protocol !== 'https:') {
            throw new HostError(400, 'invalid_address', 'The address must begin with https://.')
          }
          // Drop the path: the client loads its files from the root.
          change({ remoteAccessAdvertisedUrl: address?.origin ?? '' })
          if (open) admitNames()
          return info()
        }),
        procedure('getRemoteAccessTailscaleStatus', readTailscale),
        procedure('startTailscale', () => tailscale.start()),
        procedure('setRemoteAccessTailscaleHttps', async ({ enabled }) => {
          await (enabled ? tailscale.serve() : tailscale.stopServing())
          change({ remoteAccessTailscaleHttps: enabled })
          await readTailscale()
          return info()
        }),
      ],
    },
  }
}
