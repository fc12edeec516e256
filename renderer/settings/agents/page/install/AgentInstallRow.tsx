/*
 * Offers to install an agent that is missing on the machine. The row gets the install options from
 * the catalog, words its text by whether there are any, and hands them to the button, which turns
 * each one into an action. The button is exported too, so it checks for itself whether there is
 * anything to offer.
 */
import { Download } from 'lucide-react'
import type { AgentStatus } from '../../../../contracts/records/agents/agentStatus.ts'
import { t } from '../../../../frame/text/t.ts'
import { toast } from '../../../../frame/toast/toast.ts'
import { SettingsRow } from '../../../../frame/controls/SettingsForm.tsx'
import { AgentActionButtonGroup } from '../../actions/AgentActionButtonGroup.tsx'
import { installAgent } from '../../actions/installAgent.ts'
import { programNote, programSubject } from '../../actions/usePendingActions.ts'
import { catalogInstallOptions } from '../../catalog/agentCatalog.ts'
import type { InstallOption } from '../../catalog/runtimeSlots.ts'
import { LinkButton } from '../../registry/AgentCard.tsx'
import type { AgentPage } from '../agentPage.ts'

export function AgentInstallRow({ page, status }: { page: AgentPage; status: AgentStatus }) {
  const { entry, label, host } = page
  // Without a catalog entry the list is empty. The row then points to the docs and to detecting
  // again, and the button renders nothing.
  const options = entry ? catalogInstallOptions(entry, status, host.project) : []
  const values = { name: label, machine: host.machine.label }
  return (
    <SettingsRow
      title={t('Not installed')}
      description={
        options.length > 0
          ? t("{name} isn't installed on {machine}.", values)
          : t('Install {name} on {machine} as described in its docs, then detect it again.', values)
      }
    >
      <div className="flex items-center gap-3">
        <LinkButton url={entry?.docsUrl}>{t('Docs')}</LinkButton>
        <InstallButton page={page} status={status} options={options} />
      </div>
    </SettingsRow>
  )
}

type Props = { page: AgentPage; status: AgentStatus; options: readonly InstallOption[] }

export function InstallButton({ page, status, options }: Props) {
  const { host, actions, entry, label: name } = page
  if (!entry || options.length === 0) return null
  // The options share one subject, because they all install the same program. An installation
  // started with one option therefore counts as pending for the whole group.
  const subject = programSubject(entry.id)
  // Success is announced only if installAgent reports it with a truthy result. An error isn't
  // caught here and goes on to the pending action that runs this.
  const install = async (option: InstallOption) => {
    if (await installAgent(host, entry, name, option)) toast.success(t('{name} is installed.', { name }))
  }
  return (
    <AgentActionButtonGroup
      variant="primary"
      actions={options.map((option) => ({
        id: option.id,
        label: t(option.installLabel),
        run: () => actions.run(subject, t('Installing…'), () => install(option)),
      }))}
      icon={<Download aria-hidden />}
      label={t('Install')}
      pendingLabel={programNote(actions, entry.id, status)}
      isDisabled={!host.isOnline}
    />
  )
}
