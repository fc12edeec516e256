import type { AgentStatus } from '../contracts/records/agents/agentStatus.ts'
import type { PresentationMode } from '../contracts/records/threads/threadConfig.ts'

/** Returns the mode in which to run an agent: chat or terminal. An unknown agent runs in a terminal. */
export function choosePresentationMode(
  agent: AgentStatus | undefined,
  preferredByKind: Readonly<Record<string, PresentationMode | undefined>> | undefined,
  fallback?: PresentationMode,
): PresentationMode {
  if (!agent) return 'terminal'
  const wishes = [preferredByKind?.[agent.kind], fallback, 'gui' as const]
  const { presentationModes, presentationMode } = agent.capabilities
  return (
    wishes.find((mode) => mode && supportsPresentationMode(agent, mode)) ??
    presentationModes?.[0] ??
    presentationMode
  )
}

export function supportsPresentationMode({ capabilities }: AgentStatus, mode: PresentationMode): boolean {
  return (capabilities.presentationModes ?? [capabilities.presentationMode]).includes(mode)
}
