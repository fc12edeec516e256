/*
 * Decides which notices appear above a draft's prompt, from the project, the draft's selection and
 * the progress of agent detection. The conditions are separate, so several notices can show at
 * once, in the order in which they're written. An unmet requirement holds back the sign-in and
 * update notices, but not the start failure or the hook plugin. Passing a condition here doesn't
 * guarantee a visible notice: those for updates and for the hook plugin check further state and
 * may render nothing.
 */
import { Bot } from 'lucide-react'
import { agentLabel } from '../../agents/agentLabel.ts'
import { agentAuthMissing } from '../../agents/presentationStatus.ts'
import { getProviderManifest } from '../../agents/providerManifest.ts'
import { AgentRequirementNotice, agentRequirementOf } from '../../composer/notices/AgentRequirementNotice.tsx'
import { AgentSignInNotice } from '../../composer/notices/AgentSignInNotice.tsx'
import type { Project } from '../../contracts/records/projects/project.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { t } from '../../frame/text/t.ts'
import { projectEnvironmentKey } from '../../projects/machines/machine.ts'
import { useIsProjectUnreachable } from '../../projects/machines/useProjectMachines.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { openSettingsOf } from '../../settings/openSettingsOf.ts'
import { ThreadDock } from '../../thread-pane/docks/kit/ThreadDock.tsx'
import { ThreadDockHeader } from '../../thread-pane/docks/kit/ThreadDockHeader.tsx'
import type { DraftSelectionState } from '../view/useDraftSelection.ts'
import { AgentFailureNotice } from './AgentFailureNotice.tsx'
import { AgentUpdateNotice } from './AgentUpdateNotice.tsx'
import { HookPluginNotice } from './HookPluginNotice.tsx'
import { HostUpdateNotice } from './HostUpdateNotice.tsx'

/**
 * An undefined `isDetectingAgents` counts as not detecting, so the notices about missing agents
 * can appear then.
 */
type Props = { project: Project; choice: DraftSelectionState; isDetectingAgents: boolean | undefined }

/** Notices above a draft's prompt: problems that prevent the start, and available updates. */
export function DraftNotices({ project, choice, isDetectingAgents }: Props) {
  // `agent` and `missingAgentKind` are checked independently of each other. Neither notice about a
  // missing agent appears during detection, because its result could still prove the notice wrong.
  const { agent, selection, missingAgentKind } = choice
  const isPhone = useCompactLayout()
  const requirement = agentRequirementOf(agent)
  // If the project's host is unreachable, its agents are unknown, so don't report that there are none.
  const isUnreachable = useIsProjectUnreachable(project)
  // The keys contain the agent's kind, so selecting another agent mounts a new notice instead of
  // carrying over the state of the previous one. The prefixes are needed because both notices are
  // siblings, and two equal keys would clash.
  return (
    <>
      {project.remoteServerId && <HostUpdateNotice desktopId={project.remoteServerId} />}
      {!agent && !isDetectingAgents && !isUnreachable && (
        <MissingAgentNotice project={project} title={t('No agent is installed on this machine.')} />
      )}
      {missingAgentKind && !isDetectingAgents && (
        <MissingAgentNotice
          project={project}
          title={agentLabel(missingAgentKind, nameOf)}
          detail={t('Not installed')}
        />
      )}
      {agent && requirement && (
        <AgentRequirementNotice
          requirement={requirement}
          agentStatus={agent}
          project={project}
          multilineDescription={isPhone}
        />
      )}
      {agent && !requirement && agentAuthMissing(agent) && (
        <AgentSignInNotice
          key={`sign-in ${agent.kind}`}
          agentStatus={agent}
          project={project}
          multilineDescription={isPhone}
        />
      )}
      {agent?.startFailure && <AgentFailureNotice agent={agent} hostId={project.remoteServerId} />}
      {agent && !requirement && (
        <AgentUpdateNotice key={`update ${agent.kind}`} agentStatus={agent} project={project} />
      )}
      {agent && selection?.presentationMode === 'terminal' && (
        <HookPluginNotice project={project} selectedAgent={agent} />
      )}
    </>
  )
}

/**
 * Gives a name only if the manifest is the kind's own. If looking up "a-work" returns the manifest
 * of "a", the kinds differ, and `agentLabel` gets undefined instead of the wrong name.
 */
function nameOf(kind: string): string | undefined {
  const manifest = getProviderManifest(kind)
  // A profile has its agent's manifest, but not its name.
  return manifest?.kind === kind ? t(manifest.label) : undefined
}

type MissingAgentProps = Pick<Props, 'project'> & { title: string; detail?: string }

/**
 * Serves two cases: no agent at all, with just a title, and a chosen agent that isn't installed,
 * with its name as the title and the reason as the detail. The button opens the agent settings for
 * the project's environment, so the project has to be passed along.
 */
function MissingAgentNotice({ project, title, detail }: MissingAgentProps) {
  return (
    <ThreadDock ariaLabel={title}>
      <ThreadDockHeader
        icon={Bot}
        title={title}
        actions={
          <Button
            size="sm"
            variant="secondary"
            onPress={() => openSettingsOf(projectEnvironmentKey(project), 'agents')}
          >
            {t('Open settings')}
          </Button>
        }
      >
        {detail && <span className="truncate text-muted">{detail}</span>}
      </ThreadDockHeader>
    </ThreadDock>
  )
}
