import { useEffect } from 'react'
import { formatModelSelectionLabel } from '../../agents/modelLabels.ts'
import { useExperimentAuthorityStatus } from '../../automation/experiments/authorityStatus.ts'
import type { ExperimentCandidateSpec } from '../../automation/experiments/launchExperiment.ts'
import { isHomeProject } from '../../contracts/records/projects/project.ts'
import { withFields } from '../../state/app/recordKeys.ts'
import { setDraftChoices, useDraftChoices } from '../../threads/submissions/draftChoices.ts'
import { draftIdOf } from '../view/draftIdOf.ts'
import type { ThreadDraftViewProps } from '../view/types.ts'
import type { DraftSelectionState } from '../view/useDraftSelection.ts'

export type DraftExperimentCandidate = ExperimentCandidateSpec & {
  id: string
  icon?: string | undefined
  modelLabel: string
}

/**
 * Settings that can't be changed for each candidate. The list of candidates doesn't show them, so all entries
 * with the same agent share them.
 */
const SHARED_KEYS = [
  'mode',
  'approvalPolicy',
  'approvalsReviewer',
  'sandboxMode',
  'browserMcp',
  'crossagentMcp',
  'chromeMcp',
  'computerUse',
] as const

export type DraftExperiment = ReturnType<typeof useDraftExperiment>

/** Manages the experiment mode of a draft. */
export function useDraftExperiment(
  props: ThreadDraftViewProps,
  { agent, selection, launchConfig }: DraftSelectionState,
) {
  const { project } = props
  const draftId = draftIdOf(props)
  const isReady = useExperimentAuthorityStatus() === 'ready'
  const isOwnDraft = !props.isolatedDraft && !props.draftSelection
  const { candidates, endedCandidates = [] } = useDraftChoices(isOwnDraft ? draftId : undefined)
  const setCandidates = (next: readonly DraftExperimentCandidate[] | undefined) =>
    setDraftChoices(draftId, { candidates: next })

  // Apply the shared settings to the agents that are already in the list, too. Otherwise an agent that was
  // added before the user chose plan mode or stricter permissions could act freely. Only for the same
  // presentation mode, because a terminal has other settings than a chat.
  useEffect(() => {
    if (!candidates || !selection || !launchConfig) return
    const shared = Object.fromEntries(SHARED_KEYS.map((key) => [key, launchConfig[key]]))
    const next = candidates.map((candidate) =>
      candidate.agentKind === selection.agentKind && candidate.presentationMode === selection.presentationMode
        ? withFields(candidate, { config: withFields(candidate.config, shared) })
        : candidate,
    )
    if (next.some((candidate, index) => candidate !== candidates[index]))
      setDraftChoices(draftId, { candidates: next })
  })

  function chosenCandidate(): DraftExperimentCandidate[] {
    if (!agent || !selection || !launchConfig?.model) return []
    const { kind: agentKind, label: agentLabel, icon } = agent
    const modelLabel = formatModelSelectionLabel(agent, { model: launchConfig.model })
    const { presentationMode } = selection
    return [
      {
        id: crypto.randomUUID(),
        agentKind,
        agentLabel,
        config: launchConfig,
        presentationMode,
        icon,
        modelLabel,
      },
    ]
  }

  return {
    // The quick composer can't start experiments, because only the main window shows them.
    isOffered:
      candidates !== undefined || (isReady && isOwnDraft && !props.quickComposer && !isHomeProject(project)),
    candidates,
    /**
     * Starts experiment mode, with the composer's selection as the first agent in the list. If the user has
     * just ended the mode, restores the previous list, because they may have ended it by mistake: after
     * removing an agent, the pointer is above the button that ends the mode.
     */
    begin: () => setCandidates(endedCandidates.length > 1 ? endedCandidates : chosenCandidate()),
    end: () => setDraftChoices(draftId, { candidates: undefined, endedCandidates: candidates }),
    add: () => setCandidates([...(candidates ?? []), ...chosenCandidate()]),
    remove: (id: string) => setCandidates(candidates?.filter((candidate) => candidate.id !== id)),
  }
}
