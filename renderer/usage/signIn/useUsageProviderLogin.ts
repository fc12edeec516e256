import { useState } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { ProviderUsageSnapshot } from '../../contracts/records/usage/usageSnapshot.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { callHost, readBridge } from '../../runtime/bridge.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { refreshProviderUsageSnapshot } from '../reads/localUsage.ts'
import { useProviderUsageSnapshot } from '../snapshots/useProviderUsageStore.ts'
import {
  supportsUsageApiKey,
  supportsUsageBrowserLogin,
  usesBrowserSessionForDetails,
} from '../usageProviders.ts'
import { useUsageLoginStore, useUsageLoginStored } from './useUsageLoginStore.ts'

export type UsageProviderLogin = ReturnType<typeof useUsageProviderLogin>

/** Lets the user sign this host in to a provider's account, for providers whose usage requires that. */
export function useUsageProviderLogin(providerId: string) {
  const snapshot = useProviderUsageSnapshot(providerId)
  const isStored = useUsageLoginStored(providerId)
  const [running, setRunning] = useState<'signIn' | 'signOut'>()
  const [apiKey, setApiKey] = useState('')
  const { setStored } = useUsageLoginStore.getState()

  const supportsLogin = canHostSignIn() && (hasBrowserLogin(providerId) || supportsUsageApiKey(providerId))
  const canSignIn = supportsLogin && isSignInOffered(providerId, snapshot, isStored)

  async function run(kind: 'signIn' | 'signOut', work: () => Promise<boolean>) {
    if (running) return
    setRunning(kind)
    try {
      if (!(await work())) return
      setStored(providerId, kind === 'signIn')
      await refreshProviderUsageSnapshot(providerId)
    } catch (error) {
      showFailure(error)
    } finally {
      setRunning(undefined)
    }
  }

  return {
    supportsLogin,
    canSignIn,
    canBrowserSignIn: canSignIn && hasBrowserLogin(providerId),
    canApiKeySignIn: canSignIn && supportsUsageApiKey(providerId),
    canSignOut: supportsLogin && isStored,
    signingIn: running === 'signIn',
    signingOut: running === 'signOut',
    apiKey,
    setApiKey,
    handleSignIn: () => run('signIn', () => signInWithBrowser(providerId)),
    async handleSubmitApiKey() {
      const key = apiKey.trim()
      if (!key) return
      await run('signIn', async () => {
        const { ok } = await callHost('submitUsageApiKey', { providerId, apiKey: key })
        // Keep a refused key, so that the user can correct it.
        if (ok) setApiKey('')
        return ok
      })
    },
    handleSignOut: () =>
      run('signOut', async () => {
        await callHost('clearUsageLogin', { providerId })
        return true
      }),
  }
}

const hasBrowserLogin = supportsUsageBrowserLogin

/**
 * Whether this window can sign its host in to providers. Only some versions of the desktop app can do that,
 * and only for their own machine.
 */
function canHostSignIn(): boolean {
  return !isRemoteHttpWebsocketTransport() && readBridge()?.startUsageLogin !== undefined
}

function isSignInOffered(
  providerId: string,
  snapshot: ProviderUsageSnapshot | undefined,
  isStored: boolean,
): boolean {
  if (usesBrowserSessionForDetails(providerId) && snapshot && !snapshot.cost) return true
  if (snapshot?.status === 'ok') return false
  return !isStored || snapshot?.status === 'auth-missing'
}

/** Signs in on the provider's website, in the built-in browser. Closing the browser cancels the sign-in. */
async function signInWithBrowser(providerId: string): Promise<boolean> {
  const { setBrowserOverlayMaximized, setBrowserOverlayOpen } = usePanelStore.getState()
  setBrowserOverlayMaximized(false)
  setBrowserOverlayOpen(true)
  const stopWatching = usePanelStore.subscribe((panels, before) => {
    const hasClosed = before.browserOverlayOpen && !panels.browserOverlayOpen
    if (hasClosed) ignoreFailure(callHost('cancelUsageLogin', { providerId }))
  })
  try {
    const { ok } = await callHost('startUsageLogin', { providerId })
    stopWatching()
    setBrowserOverlayOpen(false)
    return ok
  } finally {
    stopWatching()
  }
}

/**
 * Loads the providers to which this host is signed in. Does nothing if the app can't sign in to providers.
 */
export async function readUsageLogins(isWanted: () => boolean): Promise<void> {
  if (!readBridge()?.getUsageLoginState) return
  const { stored } = await callHost('getUsageLoginState')
  if (isWanted()) useUsageLoginStore.getState().setAll(stored)
}
