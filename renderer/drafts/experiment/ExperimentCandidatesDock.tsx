/*
 * Shows the candidates of an experiment in a dock at the composer, with the number of candidates
 * and agents in the header. The dock holds no state: the parent passes the candidates in, and each
 * button reports back through a callback. The texts and agent kinds of a row come from
 * `describeDraftCandidate`, while the agent statuses supply icons and labels. The header is there
 * even without candidates, so the user can still add one or cancel.
 */
import { FlaskConical, Plus, Users, X } from 'lucide-react'
import { AgentProviderIcon } from '../../agents/icon/AgentProviderIcon.tsx'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import { Tooltip } from '../../frame/controls/Tooltip.tsx'
import { t } from '../../frame/text/t.ts'
import { ThreadDock } from '../../thread-pane/docks/kit/ThreadDock.tsx'
import { ThreadDockHeader } from '../../thread-pane/docks/kit/ThreadDockHeader.tsx'
import { ThreadDockIconButton } from '../../thread-pane/docks/kit/ThreadDockIconButton.tsx'
import { ThreadDockList, ThreadDockRow } from '../../thread-pane/docks/kit/ThreadDockList.tsx'
import { countAgents, describeDraftCandidate } from './describeDraftCandidate.ts'
import type { DraftExperimentCandidate } from './useDraftExperiment.ts'

/**
 * `isSubmitting` blocks cancelling and removing, but not adding. The add button depends on
 * `isAddDisabled` alone, so the parent must include every reason to block it there.
 */
type Props = {
  candidates: readonly DraftExperimentCandidate[]
  agents: readonly AgentStatus[]
  isAddDisabled: boolean
  isSubmitting: boolean
  onAdd: () => void
  onCancel: () => void
  onRemove: (candidateId: string) => void
}

/**
 * The highest number of agents without a warning, so the warning starts at 17.
 */
const MANY_AGENTS = 16

export function ExperimentCandidatesDock(props: Props) {
  const { candidates, agents, isSubmitting } = props
  return (
    <ThreadDock placement="composer" ariaLabel={t('Experiment')}>
      <ThreadDockHeader
        icon={FlaskConical}
        title={t('Experiment')}
        countLabel={
          <>
            {`${t('{count, plural, one {# candidate} other {# candidates}}', { count: candidates.length })} · `}
            <AgentCount count={countAgents(candidates)} />
          </>
        }
        actions={
          <>
            <ThreadDockIconButton
              label={t('Add the chosen model as a candidate')}
              isDisabled={props.isAddDisabled}
              onPress={props.onAdd}
            >
              <Plus />
            </ThreadDockIconButton>
            <ThreadDockIconButton
              label={t('Cancel experiment')}
              isDisabled={isSubmitting}
              onPress={props.onCancel}
            >
              <X />
            </ThreadDockIconButton>
          </>
        }
      />
      {candidates.length > 0 && (
        <ThreadDockList placement="composer">
          {candidates.map((candidate, index) => {
            const { hasCrew, primary, secondary, agentKinds } = describeDraftCandidate(candidate, agents)
            // The number is the current position and changes when an earlier candidate is removed.
            // The key and `onRemove` therefore use the candidate's id, which doesn't depend on the
            // position.
            const removal = t('Remove candidate {number}', { number: index + 1 })
            return (
              <ThreadDockRow
                key={candidate.id}
                title={`${primary} · ${secondary}`}
                action={<X />}
                actionLabel={removal}
                actionTitle={removal}
                isActionDisabled={isSubmitting}
                onAction={() => props.onRemove(candidate.id)}
              >
                {hasCrew && <Users aria-hidden className="size-4 shrink-0 text-muted" />}
                {agentKinds.map((kind) => {
                  // There may be no status for this kind. The icon then gets the kind itself as
                  // its fallback label.
                  const agent = agents.find((status) => status.kind === kind)
                  // The candidate's own icon is used only without a crew. A crew can bring several
                  // kinds of agents, and they would all get that same icon, so each kind uses the
                  // icon from its status instead.
                  const icon = (!hasCrew && candidate.icon) || agent?.icon
                  return (
                    <AgentProviderIcon
                      key={kind}
                      kind={kind}
                      icon={icon}
                      fallbackLabel={agent?.label ?? kind}
                    />
                  )
                })}
                <span className="truncate text-foreground">{primary}</span>
                <span className="truncate text-xs text-muted">{secondary}</span>
              </ThreadDockRow>
            )
          })}
        </ThreadDockList>
      )}
    </ThreadDock>
  )
}

/**
 * Expects the total with crew members, not the number of candidates: two candidates with crews of
 * eight make 18 agents and show the warning. The warning's trigger is a button, so that it can
 * also take the keyboard focus.
 */
function AgentCount({ count }: { count: number }) {
  const text = t('{count, plural, one {# agent} other {# agents}}', { count })
  if (count <= MANY_AGENTS) return text
  return (
    <Tooltip
      delay={0}
      content={t('Running this many agents at once may slow down this machine and use up your limits.')}
    >
      <button type="button" className="cursor-help text-danger underline decoration-dotted outline-focus">
        {text}
      </button>
    </Tooltip>
  )
}
