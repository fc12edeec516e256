import { useEffect, useEffectEvent, useState } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { McpServerConfig } from '../../contracts/records/extensions/mcpServer.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { callHost } from '../../runtime/bridge.ts'
import { openAwaitedUrl } from '../../runtime/values/links.ts'
import { isOnThisHost } from '../../threads/actions/worktrees/isOnThisHost.ts'
import { acceptSignInAddress } from './acceptSignInAddress.ts'

export type McpServerOauth = {
  authenticatedUrls: ReadonlySet<string>
  busyServerIds: ReadonlySet<string>
  /** Resolves to whether the server is signed in afterwards. Failures are shown to the user. */
  authenticate: (server: McpServerConfig) => Promise<boolean>
  signOut: (server: McpServerConfig) => Promise<void>
}

export function mcpServerOauthUrl({ transport }: McpServerConfig): string | undefined {
  return transport.type === 'stdio' ? undefined : transport.url
}

export function useMcpServerOauth(location: ProjectLocation | undefined, isEnabled = true): McpServerOauth {
  // Hosts store sign-ins by the server's address, so a sign-in applies to all projects. The location only
  // determines which host to ask.
  const scope = location && !isOnThisHost(location) ? { projectLocation: location } : {}
  const scopeKey = JSON.stringify(scope)
  const [urlsByScope, setUrlsByScope] = useState<Record<string, ReadonlySet<string>>>({})
  const [busyServerIds, setBusyServerIds] = useState<ReadonlySet<string>>(new Set())

  function readStatus(): void {
    const keep = (urls: string[]) => setUrlsByScope((known) => ({ ...known, [scopeKey]: new Set(urls) }))
    ignoreFailure(
      callHost('getMcpOauthStatus', scope).then(({ authenticatedUrls }) => keep(authenticatedUrls)),
    )
  }
  const readAtStart = useEffectEvent(readStatus)
  useEffect(() => {
    if (isEnabled) readAtStart()
  }, [isEnabled, scopeKey])

  async function whileBusy(
    { id }: McpServerConfig,
    failure: string,
    work: (free: () => void) => Promise<boolean>,
  ): Promise<boolean> {
    const free = () => setBusyServerIds((ids) => new Set([...ids].filter((other) => other !== id)))
    setBusyServerIds((ids) => new Set(ids).add(id))
    try {
      const hasChanged = await work(free)
      if (hasChanged) readStatus()
      return hasChanged
    } catch (error) {
      showFailure(error, { title: failure })
      return false
    } finally {
      free()
    }
  }

  return {
    authenticatedUrls: urlsByScope[scopeKey] ?? new Set(),
    busyServerIds,
    async authenticate(server) {
      if (!mcpServerOauthUrl(server)) return false
      return whileBusy(
        server,
        t("The sign-in to {name} couldn't be started.", { name: server.name }),
        (free) => signIn(server, scope, free),
      )
    },
    async signOut(server) {
      const url = mcpServerOauthUrl(server)
      if (!url) return
      await whileBusy(server, t('Signing out of {name} failed.', { name: server.name }), async () => {
        await callHost('clearMcpServerOauth', { ...scope, url })
        toast.success(t('Signed out of {name}.', { name: server.name }))
        return true
      })
    },
  }
}

/**
 * The last attempt for each server. The user may close the sign-in page and open it again. Both attempts then
 * end at the same time, but only the last one shows the result.
 */
const lastAttempts = new Map<string, object>()

async function signIn(
  server: McpServerConfig,
  scope: { projectLocation?: ProjectLocation },
  onPageOpened: () => void,
): Promise<boolean> {
  const attempt = {}
  lastAttempts.set(server.id, attempt)
  let outcome = await callHost('beginMcpServerOauth', { ...scope, server })
  if (outcome.status === 'redirect') {
    await openAwaitedUrl(acceptSignInAddress(outcome.authorizationUrl, server.name))
    // The user may have closed the sign-in page, which no event reports. So enable the button that opens it
    // again.
    onPageOpened()
    outcome = await callHost('waitMcpServerOauth', { ...scope, flowId: outcome.flowId })
  }
  const { name } = server
  if (lastAttempts.get(server.id) !== attempt) return outcome.status !== 'error'
  if (outcome.status === 'error')
    toast.danger(t('Signing in to {name} failed: {message}', { name, message: outcome.message }))
  else toast.success(t('Signed in to {name}.', { name }))
  return outcome.status !== 'error'
}
