import { useEffect, useEffectEvent } from 'react'
import { chooseDraftAgent, isAgentReady } from '../../agents/chooseDraftAgent.ts'
import { choosePresentationMode } from '../../agents/choosePresentationMode.ts'
import { useHostAgentStatuses } from '../../agents/statuses/hostAgentStatuses.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { callHost } from '../../runtime/bridge.ts'
import { useAppStore } from '../../state/app/store.ts'
import { resolveCommandTarget } from '../commands/resolveCommandTarget.ts'

/**
 * How long to wait before starting an agent. Switching quickly between projects or agents must not start a
 * process each time.
 */
const DELAY_MS = 300
const RETRY_MS = 30_000
/**
 * The host stops an agent that isn't used for some time. If the user types after this time, request the agent
 * again, because they may still need it.
 */
const RENEWAL_MS = 60_000

/**
 * Makes the host start the agent for the open draft in advance. Not while a thread is open, because the agent
 * would only use up memory.
 */
export function useProjectAgentPrewarm(enabled: boolean): void {
  const project = useAppStore(() => resolveCommandTarget().project)
  const isInThread = useAppStore(() => resolveCommandTarget().thread !== undefined)
  const config = project?.lastDraftConfig
  const installed = useHostAgentStatuses(project?.remoteServerId, project?.location, { installedOnly: true })
  const agent = chooseDraftAgent(installed, config?.agentKind)
  const lastModes = useSharedSettingsStore((settings) => settings.lastPresentationModeByAgent)
  // Don't start an agent for a new worktree. The agent runs in the worktree's folder, which doesn't exist
  // yet.
  const isWanted = enabled && !isInThread && project && !project.disabled && !config?.worktreeMode
  const canChat = agent && isAgentReady(agent) && choosePresentationMode(agent, lastModes) === 'gui'
  const request =
    isWanted && canChat
      ? {
          projectLocation: project.location,
          agentKind: agent.kind,
          mcpServerOverrides: config?.mcpServerOverrides,
        }
      : null
  // The host reads the draft's other settings itself. Some only apply when the agent starts, so a change of
  // the model or context size needs another request.
  const key = request && JSON.stringify([request, config?.model, config?.contextSize])

  const prewarm = useEffectEvent(async () => request && callHost('prewarmAgent', request))
  useEffect(() => {
    if (!key) return
    const wanted = new AbortController()
    let timer: ReturnType<typeof setTimeout> | undefined
    let askedAt = Date.now()
    function askAfter(delay: number) {
      if (wanted.signal.aborted) return
      clearTimeout(timer)
      askedAt = Date.now()
      timer = setTimeout(() => prewarm().catch(() => askAfter(RETRY_MS)), delay)
    }
    askAfter(DELAY_MS)
    const renew = () => Date.now() - askedAt > RENEWAL_MS && askAfter(0)
    document.addEventListener('input', renew, { signal: wanted.signal })
    return () => {
      wanted.abort()
      clearTimeout(timer)
    }
  }, [key])
}
