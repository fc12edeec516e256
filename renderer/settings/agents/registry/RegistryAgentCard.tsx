/*
 * Shows the card of one registry agent, whether installed or still available. Its placement
 * decides about the buttons: install, only a mark, or remove with an optional update. These
 * actions run under one subject made from the agent's id, so the note of a running action replaces
 * them all. If an installed agent still needs a sign-in, a toast leads to its settings.
 */
import { ArrowUpCircle, Download, Trash2 } from 'lucide-react'
import { AgentProviderIcon } from '../../../agents/icon/AgentProviderIcon.tsx'
import type { AcpRegistryAgent } from '../../../contracts/records/agents/acpRegistry.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { PendingNote } from '../actions/AgentActionButtonGroup.tsx'
import {
  installRegistryAgent,
  registryAgentKind,
  removeRegistryAgent,
  updateRegistryAgent,
} from '../actions/registryActions.ts'
import { programNote, registrySubject } from '../actions/usePendingActions.ts'
import { AgentCard, type CardContext, CardSignIn, InstalledMark, LinkButton } from './AgentCard.tsx'
import { isPresent, type PlacedAgent } from './placeRegistryAgents.ts'

type Props = CardContext & { placed: PlacedAgent; onOpenAgentSettings: (kind: string) => void }

export function RegistryAgentCard({ host, actions, placed, onOpenAgentSettings }: Props) {
  // The default applies only when the placement has no installed version. The card then shows the
  // version that the registry offers.
  const { agent, record, aliasKind, isFromRegistry, installedVersion = agent.version } = placed
  const { id, name, version } = agent
  const subject = registrySubject(id)
  // The kind in the record takes precedence over the one derived from the id. Only the status with
  // exactly this kind is used for the note, while CardSignIn gets all statuses of the placement.
  const kind = record?.adapterKind ?? registryAgentKind(id)
  const own = placed.statuses.find((status) => status.kind === kind)
  // Actions on the agent's program are tracked by kind and not by registry id, so both have to be
  // checked before buttons are offered.
  const note = actions.noteOf(subject) ?? programNote(actions, kind, own)
  // Without "as const", size and variant would widen to string. The remove button sets its own
  // variant after the spread, which overrides this one.
  const button = { size: 'sm', variant: 'secondary', isDisabled: !host.isOnline } as const

  async function install() {
    const status = await installRegistryAgent(host, id)
    // Also returns if there is no status, since undefined isn't "missing" either. The toast below
    // can therefore rely on status being defined.
    if (status?.authState !== 'missing') return
    toast.warning(t('{name} is installed. Sign in to use it.', { name }), {
      actionProps: { children: t('Open settings'), onPress: () => onOpenAgentSettings(status.kind) },
    })
  }

  // An agent can be present without coming from the registry, for example "codex-acp" when Codex
  // itself is installed. It then gets only the mark, because there is no registry installation to
  // update or remove.
  function renderActions() {
    if (note) return <PendingNote text={note} />
    if (!isFromRegistry) {
      if (isPresent(placed)) return <InstalledMark />
      return (
        <Button {...button} onPress={() => actions.run(subject, t('Installing…'), install)}>
          <Download aria-hidden />
          {t('Install')}
        </Button>
      )
    }
    return (
      <>
        {placed.hasUpdate && (
          <Button
            {...button}
            onPress={() => actions.run(subject, t('Updating…'), () => updateRegistryAgent(host, id))}
          >
            <ArrowUpCircle aria-hidden />
            {t('Update to v{version}', { version })}
          </Button>
        )}
        <Button
          {...button}
          variant="danger-soft"
          onPress={() => actions.run(subject, t('Removing…'), () => removeRegistryAgent(host, id))}
        >
          <Trash2 aria-hidden />
          {t('Remove')}
        </Button>
      </>
    )
  }

  // The kind for the icon comes from the record, then from aliasKind, and finally from the id,
  // which gives "acp-registry:scout" for "scout".
  return (
    <AgentCard
      icon={
        <AgentProviderIcon
          kind={record?.adapterKind ?? aliasKind ?? `acp-registry:${id}`}
          icon={agent.icon}
          fallbackLabel={name}
          className="size-5"
        />
      }
      isInstalled={isPresent(placed)}
      title={name}
      tags={[`v${installedVersion}`, 'ACP', ...(placed.hasNativeSupport ? [t('Also built in')] : [])]}
      description={agent.description}
      footer={
        <>
          <span className="font-mono">{id}</span>
          <span className="min-w-0 truncate">{summarize(agent)}</span>
          <LinkButton url={agent.repository}>{t('Repository')}</LinkButton>
          <LinkButton url={agent.website}>{t('Website')}</LinkButton>
        </>
      }
    >
      <CardSignIn host={host} actions={actions} statuses={placed.statuses} />
      {renderActions()}
    </AgentCard>
  )
}

/** Describes the authors, the license and the package that would run. */
function summarize({ authors = [], license, distribution: { npx, uvx } }: AcpRegistryAgent): string {
  // The npx package wins if there is a uvx package too, and "Download" stands for neither. Empty
  // parts are dropped, so that no separator is left over: the authors A and B without a license or
  // package give "A, B · Download".
  return [authors.join(', '), license, (npx ?? uvx)?.package ?? t('Download')].filter(Boolean).join(' · ')
}
