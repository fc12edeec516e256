/*
 * Decides whether an installation can be updated, and updates it in one of two ways: through the
 * update hook if its entry supports this status, otherwise with the agent's own program update.
 * The checks go from registry agent to running work to available version, and the first that
 * applies settles what is rendered. Both ways run under the program's subject, so the button gives
 * way to a note meanwhile.
 */
import { ArrowUpCircle } from 'lucide-react'
import {
  formatCommandLine,
  resolveAgentUpdateCommand,
} from '../../../../agents/runs/resolveAgentUpdateCommand.ts'
import { isVersionNewer } from '../../../../agents/runs/versions.ts'
import type { AgentStatus } from '../../../../contracts/records/agents/agentStatus.ts'
import { normalizeProviderKind } from '../../../../contracts/records/agents/providerKind.ts'
import { Button } from '../../../../frame/controls/Button.tsx'
import { Tooltip } from '../../../../frame/controls/Tooltip.tsx'
import { t } from '../../../../frame/text/t.ts'
import { toast } from '../../../../frame/toast/toast.ts'
import { PendingNote } from '../../actions/AgentActionButtonGroup.tsx'
import { updateAgentProgram } from '../../actions/installAgent.ts'
import { programSubject } from '../../actions/usePendingActions.ts'
import type { AgentPage } from '../agentPage.ts'

type Props = { page: AgentPage; status: AgentStatus; runtimeId?: string | undefined }

/**
 * Renders nothing if there is no newer version. Also renders nothing for registry agents, because the page's
 * header has their update button.
 */
export function AgentUpdateButton({ page, status, runtimeId }: Props) {
  const { host, actions, updates, everywhere, label: name } = page
  const entry = updates.entryFor(status)
  const subject = programSubject(normalizeProviderKind(status.kind))
  // The note of a page action wins over the hook's pending state, because it can be more exact:
  // "Checking the version…" replaces "Updating…" during an update.
  const note = actions.noteOf(subject) ?? (entry.pending ? t('Updating…') : undefined)
  if (page.registryId) return null
  if (note) return <PendingNote text={note} />

  // Without a runtimeId each id is compared with itself, so all outdated runtimes count. With one,
  // only that runtime can remain.
  const outdated = entry.runtimes.filter(
    ({ id, updateAvailable }) => updateAvailable && id === (runtimeId ?? id),
  )
  // If the hook doesn't support this status, a higher version among the known installations also
  // shows that an update exists. With 1.4.0 here and 1.5.0 elsewhere, the button offers 1.5.0. The
  // first newer one in the list is taken.
  const newerElsewhere = entry.supported
    ? undefined
    : everywhere.find(({ version }) => version && status.version && isVersionNewer(version, status.version))
        ?.version
  if (outdated.length === 0 && !newerElsewhere) return null
  // Several outdated runtimes can have different latest versions, so the label then names none.
  const version = outdated.length > 1 ? undefined : (outdated[0]?.latestVersion ?? newerElsewhere)

  async function update(setNote: (note: string) => void) {
    if (entry.supported) {
      if (await updates.updateStatus(status)) toast.success(t('{name} was updated.', { name }))
      return
    }
    // The result is the version found afterwards, compared with the one from before the update.
    // From 1.4.0, finding 1.4.0 reads as already up to date and 1.5.0 as updated to v1.5.0. An
    // empty result gives the message without a number.
    const found = await updateAgentProgram(host, status, outdated[0]?.latestVersion, () =>
      setNote(t('Checking the version…')),
    )
    if (!found) toast.success(t('{name} was updated.', { name }))
    else if (found === status.version) toast.success(t('{name} is already up to date.', { name }))
    else toast.success(t('{name} updated to v{version}.', { name, version: found }))
  }
  // Shown in the tooltip only if the hook doesn't do the update. Otherwise, or without a command,
  // the tooltip just names the agent.
  const command = resolveAgentUpdateCommand(status)
  return (
    <Tooltip
      delay={0}
      content={command && !entry.supported ? formatCommandLine(command) : t('Update {name}', { name })}
    >
      <Button
        size="sm"
        variant="secondary"
        isDisabled={!host.isOnline}
        onPress={() => actions.run(subject, t('Updating…'), update)}
      >
        <ArrowUpCircle aria-hidden />
        {version ? t('Update to v{version}', { version }) : t('Update')}
      </Button>
    </Tooltip>
  )
}
