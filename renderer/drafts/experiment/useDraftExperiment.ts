import { useEffect } from 'react'
import { formatModelSelectionLabel } from '../../agents/modelLabels.ts'
import { useExperimentAuthorityStatus } from '../../automation/experiments/authorityStatus.ts'
import type { ExperimentCandidateSpec } from '../../automation/experiments/launchExperiment.ts'
import { isHomeProject } from '../../contracts/records/projects/project.ts'
import { withFields } from '../../state/app/recordKeys.ts'
import { setDraftChoices, useDraftChoices } from '../../threads/submissions/draftChoices.ts'
import type { ThreadDraftViewProps } from '../view/types.ts'
import type { DraftSelectionState } from '../view/useDraftSelection.ts'

export type DraftExperimentCandidate = ExperimentCandidateSpec & {
  id: string
  icon?: string | undefined
  modelLabel: string
}

/** What the list of candidates doesn't show. */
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

/** Experiment mode: the draft collects candidates, and its prompt goes to all of them. */
export function useDraftExperiment(
  props: ThreadDraftViewProps,
  { agent, selection, launchConfig }: DraftSelectionState,
) {
  const { project } = props
  const isReady = useExperimentAuthorityStatus() === 'ready'
  const isOwnDraft = !props.isolatedDraft && !props.draftSelection
  const { candidates, endedCandidates = [] } = useDraftChoices(isOwnDraft ? project.id : undefined)
  const setCandidates = (next: readonly DraftExperimentCandidate[] | undefined) =>
    setDraftChoices(project.id, { candidates: next })

  // An agent that may only plan, or has to ask, must not act freely because it was added before that was chosen. In a
  // terminal it has other choices than in a chat.
  useEffect(() => {
    if (!candidates || !selection || !launchConfig) return
    const shared = Object.fromEntries(SHARED_KEYS.map((key) => [key, launchConfig[key]]))
    const next = candidates.map((candidate) =>
      candidate.agentKind === selection.agentKind && candidate.presentationMode === selection.presentationMode
        ? withFields(candidate, { config: withFields(candidate.config, shared) })
        : candidate,
    )
    if (next.some((candidate, index) => candidate !== candidates[index]))
      setDraftChoices(project.id, { candidates: next })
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
    // The quick composer can't start one, but must not take the text of one for that of a plain thread.
    isOffered:
      candidates !== undefined || (isReady && isOwnDraft && !props.quickComposer && !isHomeProject(project)),
    candidates,
    /**
     * What is chosen in the composer is the first candidate. A list that was called off comes back: whoever removes two
     * candidates in a row finds the button that ends all of it under the pointer.
     */
    begin: () => setCandidates(endedCandidates.length > 1 ? endedCandidates : chosenCandidate()),
    end: () => setDraftChoices(project.id, { candidates: undefined, endedCandidates: candidates }),
    add: () => setCandidates([...(candidates ?? []), ...chosenCandidate()]),
    remove: (id: string) => setCandidates(candidates?.filter((candidate) => candidate.id !== id)),
  }
}
