/*
 * Shows the settings of OpenCode: accounts, local models, plugins and profiles for the agent
 * itself, or only the connection when `agentKind` names a profile. The local models come from the
 * agent's statuses, and a refresh asks the host to discover this agent again. A profile's
 * configuration decides between a card for its local route and a plain statement that it uses
 * OpenCode's own sign-ins.
 */
import { RefreshCw } from 'lucide-react'
import type { ReactNode } from 'react'
import type { AgentProfile } from '../../../../contracts/records/agents/agentProfile.ts'
import { parseOpencodeProfileConfig } from '../../../../contracts/records/agents/agentProfileConfig.ts'
import { IconButton } from '../../../../frame/controls/IconButton.tsx'
import { rich } from '../../../../frame/text/rich.ts'
import { t } from '../../../../frame/text/t.ts'
import { openExternalWithToast } from '../../../../runtime/values/links.ts'
import { useAgentHostAdapter } from '../../host/agentHostContext.tsx'
import { listOllamaModels } from '../../ollama/ollamaRules.ts'
import { AgentProfileList } from '../../profiles/AgentProfileList.tsx'
import { LocalRouteCard } from '../../profiles/LocalRouteCard.tsx'
import { FieldLink } from '../../profiles/ModelNameCombobox.tsx'
import { ProfileGate } from '../../profiles/ProfileGate.tsx'
import { profileIdOf, readProfileConfig } from '../../profiles/profileNames.ts'
import { OPENCODE_PROFILES } from '../../profiles/profileSupports.ts'
import { AgentCredentialsSection } from '../../shared/AgentCredentialsSection.tsx'
import { AgentPluginManager } from '../../shared/AgentPluginManager.tsx'
import { ManageInEnvironmentRow } from '../../shared/ManageInEnvironmentRow.tsx'
import { Hint, LIST_CLASS, PanelSection, Warning } from '../../shared/panelParts.tsx'
import { usePendingAction } from '../../shared/usePendingAction.ts'
import type { AgentPanelProps } from '../agentPanelProps.ts'

const OLLAMA_DOWNLOAD_URL = 'https://ollama.com/download'
const PLUGINS_URL = 'https://opencode.ai/docs/ecosystem'

export function OpencodeSettingsPanel(props: AgentPanelProps) {
  const { agentKind, statuses } = props
  // A kind that names a profile ends here, so the sections below appear only for the agent itself.
  if (profileIdOf(agentKind))
    return (
      <ProfileGate agentKind={agentKind}>
        {(instance) => <OpencodeProfileConnectionPanel instance={instance} />}
      </ProfileGate>
    )
  // The plugin manager is given as a function because it needs the environment that the row passes
  // in.
  return (
    <div className="space-y-6">
      <AgentCredentialsSection
        {...props}
        fallbackLabel="OpenCode"
        description={t('The accounts that provide models for OpenCode.')}
      />
      <OpencodeLocalModelsSection {...props} />
      <ManageInEnvironmentRow
        agentKind={agentKind}
        statuses={statuses}
        title={t('Plugins')}
        description={t('Packages that extend OpenCode.')}
      >
        {(env) => <AgentPluginManager agentKind={agentKind} env={env} docsUrl={PLUGINS_URL} />}
      </ManageInEnvironmentRow>
      <AgentProfileList support={OPENCODE_PROFILES} {...props} />
    </div>
  )
}

function OpencodeLocalModelsSection({ agentKind, statuses }: AgentPanelProps) {
  const host = useAgentHostAdapter()
  // `refreshing` is undefined while no refresh is running, so the button compares with that.
  const [refreshing, run] = usePendingAction()
  // Computed from the statuses on each render rather than kept in state, so models found by a
  // refresh appear once the parent passes new statuses.
  const models = listOllamaModels(statuses)
  // Tells an OpenCode without Ollama models from a missing OpenCode. One installed status is
  // enough for the first text, and no statuses at all give the second.
  const none = statuses.some(({ installed }) => installed)
    ? t('OpenCode lists no Ollama models.')
    : t('Install OpenCode first.')
  // The refresh needs a host that is online and accepts writes, and it names this agent kind
  // alone.
  return (
    <PanelSection
      title={t('Local models')}
      description={t('Models that Ollama serves on this machine.')}
      actions={
        <IconButton
          label={t('Refresh local models')}
          isDisabled={!host.isOnline || !host.canWrite}
          isPending={refreshing !== undefined}
          onPress={() => run('refresh', () => host.rediscoverAgents(undefined, { agentKinds: [agentKind] }))}
        >
          <RefreshCw />
        </IconButton>
      }
    >
      <ul aria-label={t('Local models')} className={`${LIST_CLASS} text-xs *:px-3 *:py-2`}>
        {models.map((id) => (
          <li key={id} className="font-mono wrap-anywhere">
            {id}
          </li>
        ))}
        {models.length === 0 && <li className="text-muted">{none}</li>}
      </ul>
      <div className="space-y-1">
        <Hint>
          {rich('Install <link>Ollama</link> and start it with <code>ollama serve</code>.', {
            link: <OllamaLink />,
            code: <code />,
          })}
        </Hint>
        <Hint>
          {rich(
            "The list shows the models of the provider <code>ollama</code> in OpenCode's own configuration.",
            { code: <code /> },
          )}
        </Hint>
        <Hint>
          {t(
            "A profile doesn't need this configuration, and can download its model and set its context length.",
          )}
        </Hint>
        <Hint>{t('Choose a model that can call tools.')}</Hint>
      </div>
    </PanelSection>
  )
}

/**
 * `children` is optional because the element is written empty where `rich` receives it as the
 * link.
 */
function OllamaLink({ children }: { children?: ReactNode }) {
  return <FieldLink onPress={() => openExternalWithToast(OLLAMA_DOWNLOAD_URL)}>{children}</FieldLink>
}

function OpencodeProfileConnectionPanel({ instance }: { instance: AgentProfile }) {
  const config = readProfileConfig(parseOpencodeProfileConfig, instance)
  // Without a readable configuration the connection isn't known, so neither description below
  // could be chosen. The warning takes the place of the whole section.
  if (!config)
    return <Warning>{t("This profile's settings can't be read. Remove it and add it again.")}</Warning>
  const isLocal = config.connection === 'local'
  // The configuration of a local profile is itself the route, so it is passed as `route`, and
  // `configWith` returns a changed route as the whole configuration.
  return (
    <PanelSection
      title={t('Connection')}
      description={
        isLocal ? t('This profile runs on a local model.') : t("This profile uses OpenCode's own sign-ins.")
      }
    >
      {isLocal && (
        <LocalRouteCard
          instance={instance}
          route={config}
          support={OPENCODE_PROFILES}
          configWith={(route) => route}
        />
      )}
    </PanelSection>
  )
}
