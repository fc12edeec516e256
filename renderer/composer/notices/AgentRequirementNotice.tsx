/*
 * Tells the user that an agent lacks its adapter and offers to install it. The requirement is
 * derived from the host's agent status, and the notice combines that status with its own record of
 * a click to choose between the offer and the progress. A failure reported by the host appears
 * below the header.
 */
import { Download } from 'lucide-react'
import { useState } from 'react'
import { installAdapter } from '../../agents/runs/installAdapter.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { translateKnownMessage } from '../../frame/text/knownMessages.ts'
import { type Message, msg, t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { ThreadDock, ThreadDockBody } from '../../thread-pane/docks/kit/ThreadDock.tsx'
import { ThreadDockHeader } from '../../thread-pane/docks/kit/ThreadDockHeader.tsx'

/**
 * An adapter program without which an agent can't run. The texts may contain `{label}` for the agent's name.
 */
export type AgentRequirement = { registryAgentId: string; installLabel: Message; description: Message }

/** Returns the program that the agent lacks according to the host. */
export function agentRequirementOf(status: AgentStatus | undefined): AgentRequirement | undefined {
  // A status that is missing or names no adapter means that nothing is required, so callers can
  // pass what they have.
  const registryAgentId = status?.requiredRegistryAgentId
  if (!registryAgentId) return undefined
  // `msg` leaves the texts untranslated and `{label}` unfilled. The notice passes them to `t` when
  // it renders, where the agent's name is known.
  return {
    registryAgentId,
    installLabel: msg('Install adapter'),
    description: msg('{label} needs its adapter. Your next message installs it.'),
  }
}

type Props = {
  requirement: AgentRequirement
  agentStatus: AgentStatus
  project?: Project
  multilineDescription?: boolean
  /** Set if another notice already shows the error. */
  hidesFailure?: boolean
}

export function AgentRequirementNotice(props: Props) {
  const { requirement, agentStatus, project, multilineDescription, hidesFailure } = props
  const [isAsked, setIsAsked] = useState(false)
  // The installation may have started in another window, or before this notice was mounted, so use the host's
  // status, too.
  const isInstalling = isAsked || agentStatus.isInstalling === true

  function handleInstall(): void {
    // Set before the call, so the button gives way to the loader at once and can't be pressed
    // twice while the host's status lags behind.
    setIsAsked(true)
    // The project's own host ID wins over the one in its location. Without a project, both are
    // undefined. After success or failure the local flag is cleared, and from then on only the
    // host's status decides whether the notice shows progress.
    installAdapter(
      requirement.registryAgentId,
      agentStatus,
      project?.remoteServerId ?? project?.location.remoteServerId,
    )
      .catch(showFailure)
      .finally(() => setIsAsked(false))
  }

  const { label } = agentStatus
  const title = t(isInstalling ? 'Installing…' : 'Not installed')
  const description = isInstalling
    ? t('The adapter for {label} is being installed. Messages are sent afterwards.', { label })
    : t(requirement.description, { label })
  // The failure is hidden while an installation runs, so a retry doesn't show the error of the
  // previous attempt next to its progress. It returns if the status still contains it afterwards.
  return (
    <ThreadDock ariaLabel={title}>
      <ThreadDockHeader
        icon={Download}
        iconClassName={isInstalling ? 'text-muted' : 'text-warning'}
        title={title}
        stackedContent={multilineDescription}
        actions={
          isInstalling ? (
            <PixelLoader size="xs" />
          ) : (
            <Button size="sm" variant="secondary" onPress={handleInstall}>
              <Download aria-hidden />
              {t(requirement.installLabel)}
            </Button>
          )
        }
      >
        <span
          title={description}
          className={`min-w-0 text-muted ${multilineDescription ? 'line-clamp-2' : 'truncate'}`}
        >
          {description}
        </span>
      </ThreadDockHeader>
      {agentStatus.installFailure && !isInstalling && !hidesFailure && (
        <ThreadDockBody>
          <p className="max-h-24 overflow-y-auto wrap-anywhere whitespace-pre-wrap text-muted select-text">
            {translateKnownMessage(agentStatus.installFailure)}
          </p>
        </ThreadDockBody>
      )}
    </ThreadDock>
  )
}
