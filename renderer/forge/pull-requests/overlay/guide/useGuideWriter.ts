import { useState } from 'react'
import { useHostAgentStatuses } from '../../../../agents/statuses/hostAgentStatuses.ts'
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
  const [picked, setPicked] = useState<{ kind?: string; model?: string }>({})
  const [instructions, setInstructions] = useState('')

  const roles = useSettingsOfHost(location.remoteServerId, (all) => all)
  const saved = getCommitGenSettings(location.kind, roles)
  const candidates = commitGenCandidates(
    statuses.filter(({ capabilities }) => capabilities.supportsReadOnlyOneShotWorkspace),
    'auto',
    saved.disabledAgents,
  )
  const agent =
    candidates.find(({ kind }) => kind === picked.kind) ??
    candidates.find(({ kind }) => kind === saved.provider) ??
    candidates[0]
  const isAsSaved =
    picked.kind === undefined &&
    picked.model === undefined &&
    (saved.provider === 'auto' || saved.provider === agent?.kind)
  const model = picked.model ?? (isAsSaved ? saved.selection?.model || saved.model : '')

  function writer(): GuideWriter | undefined {
    if (!agent) return undefined
    const choice = isAsSaved ? saved : { provider: agent.kind, model, effort: '', fast: false }
    const language = generatedTextLanguageName(
      settings.gitTextLanguage,
      settings.locale,
      readSystemLanguages(),
    )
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
    model: agent && (model || resolveCommitGenModel(agent, '', '').model),
    instructions,
    setInstructions,
    pickAgent: (kind: string) => setPicked({ kind }),
    pickModel: (id: string) => setPicked((before) => ({ ...before, model: id })),
    writer,
  }
}
