import { Download, RefreshCw } from 'lucide-react'
import { useState } from 'react'
import { AgentProviderIcon } from '../../agents/icon/AgentProviderIcon.tsx'
import { installAdapter } from '../../agents/runs/installAdapter.ts'
import { chooseSignInWay, signInAgent } from '../../agents/runs/signInAgent.ts'
import { refreshAgentKinds } from '../../agents/statuses/discoveryRuns.ts'
import { useAgentDiscoveryStore } from '../../agents/statuses/useAgentDiscoveryStore.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import { PRACTICE_AGENT_KIND } from '../../contracts/records/agents/practiceAgentKind.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { translateKnownMessage } from '../../frame/text/knownMessages.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { localEnvironmentLabel } from '../../projects/machines/machineLabels.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import type { DiscoveredAgentRow } from './discoveredAgentRows.ts'

export function DiscoveredAgentCard({
  row: { kind, statuses },
  namesEnvironments,
}: {
  row: DiscoveredAgentRow
  namesEnvironments: boolean
}) {
  const [isRefreshing, setRefreshing] = useState(false)
  const [{ label, icon }] = statuses
  function refresh() {
    setRefreshing(true)
    ignoreFailure(refreshAgentKinds(statuses, kind).finally(() => setRefreshing(false)))
  }
  return (
    <li className="flex w-60 items-start gap-2.5 rounded-md bg-content-fill p-3 pr-1.5 transition-opacity duration-200 starting:opacity-0">
      <AgentProviderIcon
        kind={kind}
        icon={icon}
        fallbackLabel={label}
        tone="active"
        className="mt-0.5 size-5 shrink-0"
      />
      <div className="min-w-0 flex-1">
        <p className="truncate text-sm font-medium">{label}</p>
        {statuses.map((status) => (
          <p key={status.envDistro ?? ''} className="flex items-center gap-1.5 text-xs text-muted">
            {namesEnvironments && (
              <span className="truncate">
                {localEnvironmentLabel(
                  status.envDistro ? { kind: 'wsl', distro: status.envDistro } : { kind: 'native' },
                )}
              </span>
            )}
            <AgentState status={status} />
          </p>
        ))}
      </div>
      <IconButton
        size="sm"
        label={t('Check {label} again', { label })}
        isPending={isRefreshing}
        onPress={refresh}
      >
        <RefreshCw />
      </IconButton>
    </li>
  )
}

function AgentState({ status }: { status: AgentStatus }) {
  const { kind, label, authState, requiredRegistryAgentId, startFailure } = status
  const way = chooseSignInWay(status, { isRemote: isRemoteHttpWebsocketTransport(), isOnThisDesktop: true })
  if (requiredRegistryAgentId) return <AdapterState status={status} agentId={requiredRegistryAgentId} />
  if (kind === PRACTICE_AGENT_KIND) return t('Only shows you around')
  if (startFailure) return <Dot tone="bg-warning" text={t("Didn't answer")} />
  if (authState !== 'missing') return <Dot tone="bg-success" text={t('Ready')} />
  if (way.kind === 'elsewhere') return <Dot tone="bg-warning" text={t('Not signed in')} />

  function act() {
    useAgentDiscoveryStore.getState().setDiscoveryHidden(true)
    if (way.kind === 'login' || way.kind === 'acp')
      signInAgent(way, { agentStatus: status }).catch(showFailure)
    else usePanelStore.getState().openSettingsSection('agents')
  }
  const isSettings = way.kind === 'settings'
  return (
    <button
      type="button"
      aria-label={t(isSettings ? 'Settings for {label}' : 'Sign in to {label}', { label })}
      className="rounded-xs text-link underline outline-focus"
      onClick={act}
    >
      {t(isSettings ? 'Settings' : 'Sign in')}
    </button>
  )
}

function AdapterState({ status, agentId }: { status: AgentStatus; agentId: string }) {
  const [isAsked, setAsked] = useState(false)
  const { label, installFailure } = status
  function install() {
    setAsked(true)
    installAdapter(agentId, status, undefined)
      .catch(showFailure)
      .finally(() => setAsked(false))
  }
  if (isAsked || status.isInstalling)
    return (
      <span role="status" className="flex items-center gap-1.5">
        <PixelLoader size="xs" />
        {t('Installing its adapter…')}
      </span>
    )
  return (
    <Button
      size="sm"
      className="mt-1.5"
      aria-label={t('Install adapter for {label}', { label })}
      aria-description={installFailure && translateKnownMessage(installFailure)}
      onPress={install}
    >
      <Download />
      {t('Install adapter')}
    </Button>
  )
}

function Dot({ tone, text }: { tone: string; text: string }) {
  return (
    <>
      <span className={`size-1.5 shrink-0 rounded-full ${tone}`} />
      {text}
    </>
  )
}
