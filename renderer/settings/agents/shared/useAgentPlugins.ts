/*
 * Loads an agent's plugin list from the host, runs plugin actions and follows updates that the
 * host itself is making. Actions and the initial load go through one send function, which accepts
 * just the answer to the latest request. While the host reports updating plugins and no action is
 * running, a timer asks for the list quietly, without touching the operation or the error.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import type { AgentEnvironment } from '../../../contracts/records/agents/agentEnvironment.ts'
import type { AgentPluginPackage } from '../../../contracts/records/extensions/plugin.ts'
import { t } from '../../../frame/text/t.ts'
import { useAgentHostAdapter } from '../host/agentHostContext.tsx'
import { isUnsupportedByHost } from './ManageInEnvironmentRow.tsx'

/**
 * A target marks an action that changes one plugin. The hook relies on this to set hasChanged and
 * to choose the failure text.
 */
export type PluginOperation =
  | { action: 'list' | 'check'; target?: undefined }
  | { action: 'install' | 'update' | 'remove'; target: string }

const POLL_MS = 3000

/** Manages an agent's own plugins on the current host. The host answers every action with the whole list. */
export function useAgentPlugins(agentKind: string, env: AgentEnvironment) {
  const host = useAgentHostAdapter()
  const [packages, setPackages] = useState<readonly AgentPluginPackage[]>()
  // Starts as 'list' when online, so the first render already counts as loading, before the effect
  // sends the request.
  const [operation, setOperation] = useState<PluginOperation | undefined>(
    host.isOnline ? { action: 'list' } : undefined,
  )
  const [error, setError] = useState<string>()
  const [hasChanged, setChanged] = useState(false)
  const [isUpToDate, setUpToDate] = useState(false)
  // Holds the request whose answer is still wanted, compared by object identity. It is a ref
  // because send must see the current value after its await.
  const latest = useRef<PluginOperation>(undefined)
  const ask = async (asked: PluginOperation) =>
    (await host.callProcedure('manageAgentPlugins', { agentKind, env, ...asked })).packages

  /** Resolves to whether the action succeeded. */
  function run(asked: PluginOperation): Promise<boolean> {
    setOperation(asked)
    setError(undefined)
    setUpToDate(false)
    return send(asked)
  }

  async function send(asked: PluginOperation): Promise<boolean> {
    latest.current = asked
    const [answer] = await Promise.allSettled([ask(asked)])
    // A newer request, going offline or unmounting has replaced this one, so its answer must not
    // overwrite the state.
    if (latest.current !== asked) return false
    setOperation(undefined)
    if (answer.status === 'rejected') {
      setError(describeFailure(asked, answer.reason))
      return false
    }
    setError(undefined)
    setPackages(answer.value)
    if (asked.target !== undefined) setChanged(true)
    // True after a check in which no plugin is outdated, which includes an empty list.
    setUpToDate(asked.action === 'check' && !answer.value.some(({ outdated }) => outdated))
    return true
  }

  const load = useEffectEvent(() => void send({ action: 'list' }))
  // Runs when the connection changes, not when agentKind or env does. A caller that switches those
  // must remount the hook's component, as the key in ManageInEnvironmentRow does.
  useEffect(() => {
    if (host.isOnline) load()
    return () => {
      latest.current = undefined
      setOperation(undefined)
    }
  }, [host.isOnline])

  const isHostUpdating = packages?.some(({ updating }) => updating) ?? false
  const isPolling = isHostUpdating && !operation && host.isOnline
  const poll = useEffectEvent(() => ask({ action: 'list' }))
  useEffect(() => {
    if (!isPolling) return undefined
    // isWanted drops an answer that arrives after polling stopped, for instance because an action
    // began. isAsking skips a tick while the previous request is still open, so slow answers don't
    // pile up.
    let [isWanted, isAsking] = [true, false]
    const timer = setInterval(() => {
      if (isAsking) return
      isAsking = true
      const polled = poll().then(
        (next) => isWanted && setPackages((before) => keepLatestVersions(next, before)),
      )
      ignoreFailure(polled.finally(() => (isAsking = false)))
    }, POLL_MS)
    return () => {
      isWanted = false
      clearInterval(timer)
    }
  }, [isPolling])

  const isDisabled = operation !== undefined || !host.isOnline
  return {
    packages,
    operation,
    error,
    hasChanged,
    isUpToDate,
    isHostUpdating,
    isDisabled,
    run,
    clearError: () => setError(undefined),
  }
}

/**
 * Copies the number of each plugin's latest available version from the previous list, because the host
 * returns it only after a check for updates.
 */
function keepLatestVersions(next: readonly AgentPluginPackage[], before: readonly AgentPluginPackage[] = []) {
  // If the previous list had version 2.0 as the latest for a target and the new entry has none,
  // 2.0 is kept. A plugin missing from the new list isn't brought back.
  return next.map((each) => ({
    ...each,
    latestVersion: each.latestVersion ?? before.find(({ target }) => target === each.target)?.latestVersion,
  }))
}

function describeFailure({ target }: PluginOperation, error: unknown): string {
  if (isUnsupportedByHost(error))
    return t("This host doesn't manage the agent's plugins. Use the agent's own configuration.")
  return target === undefined
    ? t("The plugins couldn't be loaded.")
    : t("{target} couldn't be changed.", { target })
}
