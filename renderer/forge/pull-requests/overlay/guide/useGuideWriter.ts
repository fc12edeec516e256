/*
 * Works out which agent and model write a guide, and lets the user change both. The saved settings
 * for commit messages give the default, and the user's picks are laid over them without being
 * saved. Agent and model are derived again on each render, so they follow changes in the agents'
 * statuses. `writer` packs the current choice into the form that `useReviewGuide` takes.
 */
import { useState } from 'react'
import { useHostAgentStatuses } from '../../../../agents/statuses/hostAgentStatuses.ts'
import type { AgentStatus } from '../../../../contracts/records/agents/agentStatus.ts'
import { PRACTICE_AGENT_KIND } from '../../../../contracts/records/agents/practiceAgentKind.ts'
import type { ProjectLocation } from '../../../../contracts/records/projects/location.ts'
import { useSharedSettingsStore } from '../../../../contracts/settings/sharedSettingsStore.ts'
import { generatedTextLanguageName, readSystemLanguages } from '../../../../frame/text/locales.ts'
import { useSettingsOfHost } from '../../../../remote/settings/hostSettings.ts'
import {
  commitGenCandidates,
  getCommitGenSettings,
  resolveCommitGenModel,
  selectionFor,
} from '../../../../git/agents/commitGen.ts'
import type { GuideWriter } from './useReviewGuide.ts'

/** Selects the agent that writes the review guide. By default, it is the one that writes commit messages. */
export function useGuideWriter(location: ProjectLocation) {
  const statuses = useHostAgentStatuses(location.remoteServerId, location)
  const settings = useSharedSettingsStore()
  // A missing field means that the user hasn't picked it, so the default applies.
  const [picked, setPicked] = useState<{ kind?: string; model?: string }>({})
  const [instructions, setInstructions] = useState('')

  const roles = useSettingsOfHost(location.remoteServerId, (all) => all)
  const saved = getCommitGenSettings(location.kind, roles)
  // The order matters, because the first entry is the default when neither a pick nor the saved
  // provider is available.
  const automatic = commitGenCandidates(statuses, 'auto', saved).filter(canWrite)
  // The user can also select agents that `auto` must not choose.
  const unwanted = [PRACTICE_AGENT_KIND, ...(saved.disabledAgents ?? [])]
  // Asks for each agent by its own kind and not for 'auto', so an agent that is left out of the
  // automatic choice can still be listed.
  const candidates = statuses.filter(
    (status) =>
      canWrite(status) &&
      !unwanted.includes(status.kind) &&
      commitGenCandidates(statuses, status.kind).length > 0,
  )
  // Searches just the candidates. If a picked agent is no longer among them, the next choice in
  // line takes over.
  const find = (kind: string | undefined) => candidates.find((status) => status.kind === kind)
  const agent = find(picked.kind) ?? find(saved.provider) ?? find(automatic[0]?.kind)
  // True while the user has picked nothing and the saved provider is the one in use. It is false
  // if the saved agent isn't available and another one stands in, because the saved model may not
  // exist there.
  const isAsSaved =
    picked.kind === undefined &&
    picked.model === undefined &&
    (saved.provider === 'auto' || saved.provider === agent?.kind)
  const savedModel = isAsSaved ? saved.selection?.model || saved.model : ''
  // Prefers the entry from the automatic list, and takes the agent itself if it isn't in there.
  const suggested = automatic.find(({ kind }) => kind === agent?.kind) ?? agent
  // A picked model wins, then the saved one, then the one resolved for the agent. If nothing is
  // found, this is an empty string, not undefined.
  const model =
    picked.model ?? (savedModel || (suggested && resolveCommitGenModel(suggested, '', '').model) || '')

  function writer(): GuideWriter | undefined {
    if (!agent) return undefined
    // The other saved settings go along only with the saved choice. After a pick, effort and speed
    // start from neutral values, as they were saved for another agent or model.
    const choice = isAsSaved ? { ...saved, model } : { provider: agent.kind, model, effort: '', fast: false }
    const language = generatedTextLanguageName(
      settings.gitTextLanguage,
      settings.locale,
      readSystemLanguages(),
    )
    // Leaves out the language and the instructions if they are empty. Instructions of nothing but
    // spaces count as empty, but other text is passed on as typed.
    return {
      agentKind: agent.kind,
      selection: selectionFor(agent, choice),
      ...(language && { language }),
      ...(instructions.trim() && { instructions }),
    }
  }
  return {
    candidates,
    agent,
    model,
    instructions,
    setInstructions,
    // Drops the picked model, because it belonged to the previous agent.
    pickAgent: (kind: string) => setPicked({ kind }),
    // Keeps the picked agent. Picking just a model leaves `kind` undefined, so the default agent
    // stays, but the choice no longer counts as the saved one.
    pickModel: (id: string) => setPicked((before) => ({ ...before, model: id })),
    writer,
  }
}

/**
 * Compares with true, so an agent that doesn't report this capability is left out.
 */
const canWrite = ({ capabilities }: AgentStatus) => capabilities.supportsReadOnlyOneShotWorkspace === true
