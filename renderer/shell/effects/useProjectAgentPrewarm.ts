import { useEffect, useEffectEvent } from 'react'
import { chooseDraftAgent, isAgentReady } from '../../agents/chooseDraftAgent.ts'
import { choosePresentationMode } from '../../agents/choosePresentationMode.ts'
import { useHostAgentStatuses } from '../../agents/statuses/hostAgentStatuses.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { callHost } from '../../runtime/bridge.ts'
import { useAppStore } from '../../state/app/store.ts'
import { resolveCommandTarget } from '../commands/resolveCommandTarget.ts'

/** Stepping through projects or agents must not start a program at every stop. */
const DELAY_MS = 300
const RETRY_MS = 30_000
/** The host ends an agent that nobody takes; typing tells it that somebody still may. */
const RENEWAL_MS = 60_000

/** Has the host start the agent of the draft in view. Beside an open thread one would only take its memory. */
export function useProjectAgentPrewarm(enabled: boolean): void {
  const project = useAppStore(() => resolveCommandTarget().project)
  const isInThread = useAppStore(() => resolveCommandTarget().thread !== undefined)
  const config = project?.lastDraftConfig
  const installed = useHostAgentStatuses(project?.remoteServerId, project?.location, { installedOnly: true })
  const agent = chooseDraftAgent(installed, config?.agentKind)
  const lastModes = useSharedSettingsStore((settings) => settings.lastPresentationModeByAgent)
  // An agent belongs to its folder from the start, and that of a new worktree isn't there yet.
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
  // The host reads the rest of the draft's choices itself: some reach an agent only with its start.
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
