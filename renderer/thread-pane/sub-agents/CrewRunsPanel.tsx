/*
 * Draws a docked panel with a line for the lead agent, a line for each role of the bound crew, and
 * the runs sorted under the role they belong to. The thread gives the lead's model, the binding
 * gives the roles, and the saved crew serves only as the baseline for marking members that differ
 * from it. Runs come from the caller and are drawn by the caller's `renderRun`, so this code
 * decides just where a row goes. Its own state is whether the body is collapsed; the rest is
 * worked out again on each render.
 */
import { Lock, LockOpen, SlidersHorizontal, Square, Users, Zap } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { AgentProviderIcon } from '../../agents/icon/AgentProviderIcon.tsx'
import { effortLabel } from '../../agents/modelLabels.ts'
import {
  crewLeadChanged,
  crewRoleChanged,
  findCrewForBinding,
  findRoleByLabel,
  toAgentSelection,
} from '../../composer/controls/crew/crewEdits.ts'
import { CrewEditedMark, CrewReadOnlyMark, CrewRoleBadge } from '../../composer/controls/crew/crewMarks.tsx'
import { composerModelLabel, crewPolicyLabel } from '../../composer/controls/crew/crewTexts.ts'
import { requestComposerControl } from '../../composer/useComposerControlRequests.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { AgentSelection, CrewBinding, CrewRole } from '../../contracts/records/threads/threadConfig.ts'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'
import { useProject } from '../../state/selectors/records.ts'
import { trimmedText } from '../../state/conversation/items/payload.ts'
import { isRunningSubAgentToolCall, subAgentTypeOfArgs } from '../../state/conversation/items/toolCalls.ts'
import type { RuntimeItem } from '../../state/conversation/items/types.ts'
import { useMachineAgentStatuses } from '../crews/useCrewHelperOptions.ts'
import { crewScopeFor, useCrewsForScope } from '../crews/useCrewsForScope.ts'
import { ThreadDock } from '../docks/kit/ThreadDock.tsx'
import { ThreadDockHeader } from '../docks/kit/ThreadDockHeader.tsx'
import { ThreadDockCollapseButton, ThreadDockIconButton } from '../docks/kit/ThreadDockIconButton.tsx'
import { SubAgentDockPlacementToggle } from '../docks/SubAgentDockPlacementToggle.tsx'

type Props = {
  thread: Thread
  binding: CrewBinding
  runs: readonly RuntimeItem[]
  showPlacementToggle?: boolean
  /**
   * `taskOnly` is true for a run listed under its role, whose line already shows the member's
   * label and model, and false for a run in the group without a role.
   */
  renderRun: (run: RuntimeItem, taskOnly: boolean) => ReactNode
}

/** Shows the crew of a thread, with the current work of each member. */
export function CrewRunsPanel({ thread, binding, runs, showPlacementToggle, renderRun }: Props) {
  const [collapsed, setCollapsed] = useState(false)
  const project = useProject(thread.projectId)
  // A thread's own remote server wins over its project's. The same scope selects both the saved
  // crews and the agent statuses, so both are looked up for the same place.
  const scope = crewScopeFor(project?.location, thread.remoteServerId ?? project?.remoteServerId)
  const savedCrew = findCrewForBinding(binding, useCrewsForScope(scope).crews)
  const statuses = useMachineAgentStatuses(scope)
  const title = binding.name ?? t('Crew')
  // The lead is the thread's own agent, so its selection comes from the thread's current config
  // and not from the binding's roles.
  const lead = toAgentSelection(thread.agentKind, thread.config)
  // Compares role objects by identity, so `role` must come from this same `binding.roles`. The
  // label is the payload's trimmed `subAgentType`, or the type in the call's arguments if that is
  // missing. Passing undefined selects the runs whose label matches no role, which are listed last
  // under a heading of their own.
  const runsOf = (role: CrewRole | undefined) =>
    runs.filter(
      ({ payload }) =>
        findRoleByLabel(binding.roles, trimmedText(payload.subAgentType) ?? subAgentTypeOfArgs(payload)) ===
        role,
    )
  const others = runsOf(undefined)
  // Counts each run that is no longer running. With three runs of which one still runs, the header
  // shows 2/3. Without runs, it shows only the policy.
  const finished = runs.filter((run) => !isRunningSubAgentToolCall(run)).length
  const PolicyIcon = binding.policy === 'crew-only' ? Lock : LockOpen

  // Returns undefined if there is nothing to stop, and `CrewMemberLine` then leaves out the
  // button.
  function stopOf(role: CrewRole): (() => void) | undefined {
    const running = runsOf(role).filter(isRunningSubAgentToolCall)
    // Helpers can only be stopped if they run on this window's own host.
    if (thread.remoteServerId || running.length === 0) return undefined
    // The handler acts on the runs that were running when the panel last rendered. It sends one
    // request per run, with the leading `sub:` taken off the item's id: `sub:42` becomes `42`, and
    // an id without that prefix is sent as it is.
    return () => {
      // Ignore errors, because the run's row shows whether it has stopped.
      for (const { id } of running)
        ignoreFailure(
          callHost('cancelCrossagentRun', { threadId: thread.id, runId: id.replace(/^sub:/, '') }),
        )
    }
  }

  // Collapsing removes the member lines and run rows from the tree, while the header keeps its
  // count.
  return (
    <ThreadDock placement="right" collapsed={collapsed} ariaLabel={title}>
      <ThreadDockHeader
        icon={Users}
        title={title}
        actions={
          <>
            {showPlacementToggle && <SubAgentDockPlacementToggle placement="right" />}
            <ThreadDockIconButton
              label={t('Edit the crew')}
              onPress={() => requestComposerControl(thread.id, 'crew')}
            >
              <SlidersHorizontal />
            </ThreadDockIconButton>
            <ThreadDockCollapseButton
              collapsed={collapsed}
              label={collapsed ? t('Expand {title}', { title }) : t('Collapse {title}', { title })}
              onPress={() => setCollapsed(!collapsed)}
            />
          </>
        }
      >
        <span className="ml-auto flex min-w-0 items-center gap-1 self-center text-2xs text-muted tabular-nums">
          <PolicyIcon aria-hidden className="size-3 shrink-0" />
          <span className="truncate">
            {crewPolicyLabel(binding.policy)}
            {runs.length > 0 && ` · ${finished}/${runs.length}`}
          </span>
        </span>
      </ThreadDockHeader>
      {!collapsed && (
        <div className="flex flex-col gap-1 border-t border-border p-1">
          <CrewMemberLine selection={lead} statuses={statuses} changed={crewLeadChanged(lead, savedCrew)} />
          {binding.roles.map((role) => (
            <div key={role.id}>
              <CrewMemberLine
                role={role}
                selection={role.selection}
                statuses={statuses}
                changed={crewRoleChanged(role, savedCrew)}
                stop={stopOf(role)}
              />
              {runsOf(role).length > 0 && (
                <ul data-crew-role-runs={role.id} className="pl-5.5">
                  {runsOf(role).map((run) => renderRun(run, true))}
                </ul>
              )}
            </div>
          ))}
          {others.length > 0 && (
            <div data-crew-role-runs="other">
              <p className="px-2 text-xs text-muted">{t('Helpers')}</p>
              <ul>{others.map((run) => renderRun(run, false))}</ul>
            </div>
          )}
        </div>
      )}
    </ThreadDock>
  )
}

type LineProps = {
  /** The role of a helper. Undefined for the lead agent. */
  role?: CrewRole
  selection: AgentSelection
  statuses: readonly AgentStatus[]
  changed: boolean
  stop?: (() => void) | undefined
}

function CrewMemberLine({ role, selection, statuses, changed, stop }: LineProps) {
  const { agentKind, effort, fast } = selection
  // No status is found if the agent's kind isn't in the list for this scope. The line then falls
  // back to the raw `agentKind` as the agent's name, and the icon gets it as its fallback label.
  const status = statuses.find(({ kind }) => kind === agentKind)
  const label = role?.label ?? t('Lead')
  const agent = status?.label ?? agentKind
  return (
    <div data-crew-member-row={label} className="flex items-center gap-1.5 py-0.5 pr-2 pl-1">
      <CrewEditedMark isEdited={changed} />
      <AgentProviderIcon
        kind={agentKind}
        icon={status?.icon}
        fallbackLabel={agent}
        className="size-4 shrink-0"
      />
      <div className="min-w-0 flex-1 pl-0.5">
        <div data-crew-member-line="text" className="flex items-center gap-1 font-medium">
          <span className="truncate">{composerModelLabel(statuses, selection)}</span>
          {fast && (
            <Zap role="img" aria-label={t('Fast')} className="size-3 shrink-0 fill-current text-muted" />
          )}
          {role?.noEdits && <CrewReadOnlyMark />}
        </div>
        <div data-crew-member-line="meta" className="truncate text-xs text-muted">
          {effort ? `${agent} · ${effortLabel(effort)}` : agent}
        </div>
      </div>
      {stop && (
        <ThreadDockIconButton danger label={t('Stop {member}', { member: label })} onPress={stop}>
          <Square className="fill-current p-px" />
        </ThreadDockIconButton>
      )}
      <CrewRoleBadge role={role} wide={false} />
    </div>
  )
}
