/*
 * Lays out the page for one experiment: header, prompt, candidate rows and, once it is decided, an
 * outcome line and a card for the winner's crew. The outer component resolves the records and
 * chooses between page, loader and home view, so the inner one can rely on having both an
 * experiment and its project. The merge, crown, pull request, cleanup and judge actions share the
 * run function of one useOperation call. The resulting operation value is passed to the header and
 * to each row, so they all react to the same action in progress.
 */
import { CircleCheck, TriangleAlert } from 'lucide-react'
import { useEffect, useRef } from 'react'
import type { Experiment } from '../../../contracts/records/automation/experiment.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { isActiveThreadStatus } from '../../../contracts/records/threads/threadStatus.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { CenteredLoader } from '../../../frame/controls/CenteredLoader.tsx'
import { t } from '../../../frame/text/t.ts'
import { ContentSurface } from '../../../shell/frame/ContentSurface.tsx'
import { HomeView } from '../../../shell/home/HomeView.tsx'
import { useAppStore } from '../../../state/app/store.ts'
import { useProjectAgentStatuses } from '../../../state/selectors/agentStatuses.ts'
import { useProject, useThread, getThread, threadsById } from '../../../state/selectors/records.ts'
import { useThreadLiveWorkflowStore } from '../../../threads/workflows/useThreadLiveWorkflowStore.ts'
import { useExperimentsStore } from '../../../state/app/useExperimentsStore.ts'
import { askToMergeWinner } from '../askToMergeWinner.tsx'
import { useExperimentAuthorityStatus } from '../authorityStatus.ts'
import { candidateName, type CandidateName, fullName } from '../candidateNames.ts'
import { candidateIds, patchThreads } from '../candidateThreads.ts'
import { isRemoved } from '../candidateWorktrees.ts'
import { retryExperimentCleanup } from '../cleanUpExperiment.ts'
import { createExperimentPr } from '../createExperimentPr.ts'
import { crownExperimentCandidate } from '../crownExperimentCandidate.ts'
import { isJudgeEligibleAgent } from '../judgeExperiment.ts'
import { mergeExperimentWinner } from '../mergeExperimentWinner.ts'
import { ExperimentCandidateRow } from './ExperimentCandidateRow.tsx'
import { ExperimentHeader } from './ExperimentHeader.tsx'
import { ExperimentJudgeDialog } from './ExperimentJudgeDialog.tsx'
import { ExperimentJudgeRunDialog } from './ExperimentJudgeRunDialog.tsx'
import { ExperimentPromptCard } from './ExperimentPromptCard.tsx'
import { ExperimentWinnerCrewCard } from './ExperimentWinnerCrewCard.tsx'
import { useExperimentJudge } from './useExperimentJudge.ts'
import { useOperation } from './useOperation.ts'

/** Compares the candidates of an experiment. If the experiment no longer exists, shows the home view. */
export function ExperimentComparisonView({ experimentId }: { experimentId: string }) {
  const experiment = useExperimentsStore(({ experiments }) => experiments[experimentId])
  const project = useProject(experiment?.projectId)
  // While the status is offline, a missing experiment does not prove that it is gone, so the view
  // below waits with a loader instead of falling back to home.
  const isConnecting = useExperimentAuthorityStatus() === 'offline'
  if (experiment && project) return <Comparison experiment={experiment} project={project} />
  // An experiment whose project is not found also gets the loader, whatever the connection status.
  // The home view therefore appears only when the experiment itself is missing and the status is
  // not offline.
  return isConnecting || experiment ? <CenteredLoader /> : <HomeView />
}

function Comparison({ experiment, project }: { experiment: Experiment; project: Project }) {
  const { id, candidates, baseBranch } = experiment
  const { agentStatuses: agents } = useProjectAgentStatuses(project)
  const disabledAgents = useSharedSettingsStore((settings) => settings.disabledAgents)
  // Only the choice of judges is narrowed by the disabled agents. Candidate names are looked up in
  // the full list, so disabling an agent does not affect how its candidates are named.
  const judges = agents.filter((agent) => isJudgeEligibleAgent(agent, disabledAgents))
  const { operation, run } = useOperation(id)
  // The judge receives run, so that judging goes through the same operation as the buttons of the
  // header and the rows.
  const judge = useExperimentJudge(experiment, judges, agents, run)
  const isActive = useHasActiveCandidate(experiment)
  // The crew card at the end checks this thread as well as the status, because a decided
  // experiment alone does not guarantee that the thread's record is found.
  const winnerThread = useThread(experiment.winnerThreadId)
  const section = useRef<HTMLElement>(null)
  // The composer that started the experiment has disappeared, and the focus with it. Focus this view, because
  // the focus would otherwise move to a row of the sidebar.
  useEffect(() => {
    // The body is the active element when nothing else has the focus, so a control that the user
    // has already focused keeps it. The section can take the focus from a script only because of
    // its tabIndex of -1, which also keeps it out of the tab order.
    if (document.activeElement === document.body) section.current?.focus()
  }, [id])
  // Once decided, the outcome depends on the worktrees: with three candidates of which two are
  // removed, the check below fails, and the page shows the warning and passes a retry callback to
  // the header. With all three removed, it shows the success icon and passes none.
  const isDecided = experiment.status === 'decided'
  // A merge removes the worktrees itself at its end, so don't offer the user to remove them while it runs.
  const isCleanupIncomplete = isDecided && operation !== 'merge' && !candidates.every(isRemoved)

  // The operation starts only after the confirmation, so no merge counts as running while the
  // question is open. The merge gets just the experiment's id, so it makes no difference to it
  // which row asked for it.
  async function askToMerge() {
    const isConfirmed = await askToMergeWinner(id, (candidate) => fullName(candidateName(candidate, agents)))
    if (isConfirmed) run('merge', () => mergeExperimentWinner(id))
  }

  // Names are derived from the agents, so the titles are checked again when either list changes.
  // Repeating this is harmless, because putConfigurationFirst touches only titles that still have
  // the old order.
  useEffect(() => {
    for (const candidate of candidates)
      putConfigurationFirst(candidate.threadId, candidateName(candidate, agents))
  }, [candidates, agents])

  // The order of the tests in the outcome line matters: remaining worktrees are reported first,
  // even if the winner made no changes. Only after that do equal merged and base commits select
  // the message that there was nothing to merge.
  return (
    <section
      ref={section}
      tabIndex={-1}
      aria-label={t('Experiment')}
      className="flex h-full min-h-0 flex-col outline-none"
    >
      <ExperimentHeader
        experiment={experiment}
        operation={operation}
        isActive={isActive}
        hasJudge={judges.length > 0}
        onJudge={judge.open}
        onShowResults={judge.showResults}
        onRetryCleanup={
          isCleanupIncomplete ? () => run('cleanup', () => retryExperimentCleanup(id)) : undefined
        }
      />
      <div className="min-h-0 flex-1 overflow-y-auto">
        <div className="mx-auto flex max-w-conversation flex-col gap-3 p-4">
          <ExperimentPromptCard experiment={experiment} project={project} />
          {isDecided && (
            <output className="flex items-center gap-2 px-3">
              {isCleanupIncomplete ? (
                <TriangleAlert aria-hidden className="size-4 shrink-0 text-warning" />
              ) : (
                <CircleCheck aria-hidden className="size-4 shrink-0 text-success" />
              )}
              {isCleanupIncomplete
                ? t('The winner is merged, but some worktrees remain. Retry the cleanup.')
                : experiment.mergedCommit === experiment.baseCommit
                  ? t('The winner made no changes, so there was nothing to merge.')
                  : t('This experiment is done. Its winner is in {baseBranch}.', { baseBranch })}
            </output>
          )}
          <ContentSurface variant="group" role="list" aria-label={t('Candidates')}>
            {candidates.map((candidate, index) => (
              <ExperimentCandidateRow
                key={candidate.threadId}
                experiment={experiment}
                project={project}
                candidate={candidate}
                number={index + 1}
                name={candidateName(candidate, agents)}
                operation={operation}
                isActive={isActive}
                onCrown={() => run('crown', () => crownExperimentCandidate(id, candidate.threadId))}
                onCreatePr={() => run('pr', () => createExperimentPr(id, candidate.threadId))}
                onMerge={() => void askToMerge()}
              />
            ))}
          </ContentSurface>
          {isDecided && winnerThread && <ExperimentWinnerCrewCard project={project} winner={winnerThread} />}
        </div>
      </div>

      {judge.choice && (
        <ExperimentJudgeDialog
          judges={judges}
          choice={judge.choice}
          onChange={judge.setChoice}
          onConfirm={judge.start}
          onClose={() => judge.setChoice(undefined)}
        />
      )}
      {judge.run && (
        <ExperimentJudgeRunDialog run={judge.run} onCancel={judge.cancel} onClose={judge.close} />
      )}
    </section>
  )
}

/**
 * Combines three independent signs of activity, any of which is enough. The header uses the result
 * to hold back judging and the cleanup retry.
 */
function useHasActiveCandidate(experiment: Experiment): boolean {
  const ids = candidateIds(experiment)
  // Looked up apart from the thread status, so a candidate with a live workflow counts as active
  // even if its own status is inactive.
  const hasWorkflow = useThreadLiveWorkflowStore(({ liveThreadIds }) =>
    ids.some((id) => liveThreadIds.has(id)),
  )
  // A candidate whose thread has no record is treated as inactive instead of failing the lookup.
  const isAtWork = useAppStore(({ threads }) =>
    ids.some((id) => isActiveThreadStatus(threadsById(threads).get(id)?.status ?? 'inactive')),
  )
  // No agent runs yet while the worktrees are being created, but the experiment already counts as active.
  const isStarting = experiment.candidates.every(({ worktreeState }) => worktreeState === 'pending')
  // Starting requires all worktrees to be pending: if one of three is ready, the two pending ones
  // no longer make the experiment active by themselves. An empty candidate list would count as
  // starting, because every() is true for it.
  return isAtWork || hasWorkflow || isStarting
}

/**
 * Changes a thread's title from "agent · model" to "model · agent". In a narrow list, only the start of each
 * title is visible, and would be the same for all threads of an agent.
 */
function putConfigurationFirst(threadId: string, name: CandidateName): void {
  // The title must match exactly, so any other title is left alone, and so is one that has already
  // been turned round. Without details there is nothing to swap. A thread that is not found has no
  // title to match and is skipped, too.
  if (name.details && getThread(threadId)?.title === `${name.details} · ${name.name}`)
    patchThreads([threadId], { title: fullName(name) })
}
