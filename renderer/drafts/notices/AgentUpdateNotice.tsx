/*
 * Offers to update the selected agent and reports the outcome in a toast. The hook supplies the
 * agent's runtimes and whether an update is pending. From these the notice picks the outdated
 * runtimes, describes them in one line and renders nothing if there is nothing to update. The
 * button updates the agent as a whole, not a single runtime.
 */
import { CircleArrowUp } from 'lucide-react'
import { formatCommandLine, resolveAgentUpdateCommand } from '../../agents/runs/resolveAgentUpdateCommand.ts'
import { type RuntimeEntry, useAgentRuntimeUpdates } from '../../agents/updates/useAgentRuntimeUpdates.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { projectConnectionKey } from '../../projects/machines/machine.ts'
import { ThreadDock } from '../../thread-pane/docks/kit/ThreadDock.tsx'
import { ThreadDockHeader } from '../../thread-pane/docks/kit/ThreadDockHeader.tsx'

type Props = { agentStatus: AgentStatus; project: Project }

export function AgentUpdateNotice({ agentStatus, project }: Props) {
  const options = {
    hostId: projectConnectionKey(project),
    resolveProject: () => project,
    isInPassing: true,
  }
  const { entryFor, updateStatus } = useAgentRuntimeUpdates([agentStatus], options)
  const { supported, runtimes, pending } = entryFor(agentStatus)
  const outdated = runtimes.filter(({ updateAvailable }) => updateAvailable)
  const [first] = outdated
  // The notice stays while an update is pending, even if no runtime counts as outdated any more.
  // Otherwise it could vanish halfway through.
  if (!first && !pending) return null

  const { label } = agentStatus
  function handleUpdate(): void {
    // Names a version only if exactly one runtime was outdated. With two or more, a single version
    // would tell only part of the result.
    const done =
      first && outdated.length === 1
        ? t('{label} was updated to v{version}.', { label: first.label, version: first.latestVersion })
        : t('Agent updated')
    // There are three outcomes: a truthy result shows the success, a falsy one stays silent, and a
    // rejection shows the failure.
    updateStatus(agentStatus).then(
      (isUpdated) => isUpdated && toast.success(done),
      (error: unknown) => showFailure(error, { title: t("{label} couldn't be updated.", { label }) }),
    )
  }

  // `first` is missing only while an update is pending, and then the label has to do. If
  // `supported` is set, all outdated runtimes are listed, such as "A v1.0 → v1.1 · B v2.0 → v2.1".
  // Otherwise only the first is described, in more detail.
  const text = !first
    ? label
    : supported
      ? outdated.map((runtime) => `${runtime.label} ${versionStep(runtime)}`).join(' · ')
      : describeWholeUpdate(agentStatus, first)
  const title = t('Update available')
  return (
    <ThreadDock ariaLabel={title}>
      <ThreadDockHeader
        icon={CircleArrowUp}
        title={title}
        actions={
          <Button
            size="sm"
            variant="secondary"
            isDisabled={pending}
            isPending={pending}
            onPress={handleUpdate}
          >
            {t(pending ? 'Updating…' : 'Update')}
          </Button>
        }
      >
        <span title={text} className="min-w-0 truncate text-muted">
          {text}
        </span>
      </ThreadDockHeader>
    </ThreadDock>
  )
}

const versionStep = ({ installedVersion, latestVersion }: RuntimeEntry) =>
  `v${installedVersion} → v${latestVersion}`

function describeWholeUpdate(status: AgentStatus, runtime: RuntimeEntry): string {
  // False for channels other than `agent-binary`. The filter below drops it, as it does a missing
  // distro or command, so the shortest text is like "A: v1.0 → v1.1". A status without an
  // `envKind` is treated as posix.
  const command =
    runtime.channel.kind === 'agent-binary' &&
    resolveAgentUpdateCommand({ ...status, envKind: status.envKind ?? 'posix' })
  const details = [status.envDistro, versionStep(runtime), command && formatCommandLine(command)]
  return `${runtime.label}: ${details.filter(Boolean).join(' · ')}`
}
