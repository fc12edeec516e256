import { ExternalLink, RefreshCw, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { AgentEnvironment } from '../../../contracts/records/agents/agentEnvironment.ts'
import type { AgentPluginPackage } from '../../../contracts/records/extensions/plugin.ts'
import { askToConfirm } from '../../../frame/controls/askToConfirm.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { EmptyState } from '../../../frame/controls/EmptyState.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { PixelLoader } from '../../../frame/controls/PixelLoader.tsx'
import { SegmentedTabs } from '../../../frame/controls/SegmentedTabs.tsx'
import { TextField } from '../../../frame/controls/TextField.tsx'
import { t } from '../../../frame/text/t.ts'
import { openExternalWithToast } from '../../../runtime/values/links.ts'
import { Hint, LIST_CLASS, MONO_FIELD_CLASS, PanelForm } from './panelParts.tsx'
import { useAgentPlugins } from './useAgentPlugins.ts'

type Props = { agentKind: string; env: AgentEnvironment; docsUrl: string }
type Plugins = ReturnType<typeof useAgentPlugins>

export function AgentPluginManager({ agentKind, env, docsUrl }: Props) {
  const plugins = useAgentPlugins(agentKind, env)
  const { packages, operation, isDisabled, run } = plugins
  const [tab, setTab] = useState<'installed' | 'discover'>('installed')
  const [typed, setTyped] = useState('')
  const canInstall = !isDisabled && typed.trim() !== ''

  function show(next: typeof tab) {
    setTab(next)
    plugins.clearError()
  }

  async function install() {
    if (!canInstall || !(await run({ action: 'install', target: typed.trim() }))) return
    setTyped('')
    setTab('installed')
  }

  return (
    <div data-plugin-manager="" className="space-y-3">
      <div className="flex flex-wrap items-center justify-between gap-2">
        <SegmentedTabs
          ariaLabel={t('Plugins')}
          shape="rounded"
          tabs={[
            { id: 'installed', label: t('Installed') },
            { id: 'discover', label: t('Discover') },
          ]}
          active={tab}
          onChange={show}
        />
        {tab === 'installed' && (
          <div className="flex items-center gap-2">
            {plugins.isUpToDate && <Hint role="status">{t('All up to date')}</Hint>}
            <IconButton
              label={t('Refresh')}
              isDisabled={isDisabled}
              isPending={operation?.action === 'list'}
              onPress={() => void run({ action: 'list' })}
            >
              <RefreshCw />
            </IconButton>
            <Button
              variant="secondary"
              isDisabled={isDisabled || !packages}
              isPending={operation?.action === 'check'}
              onPress={() => void run({ action: 'check' })}
            >
              {t('Check for updates')}
            </Button>
          </div>
        )}
      </div>
      <FormError text={plugins.error} />
      {tab === 'installed' && !packages && operation && <Hint role="status">{t('Loading…')}</Hint>}
      {tab === 'installed' && packages?.length === 0 && (
        <EmptyState title={t('No plugins are installed.')}>
          <Button variant="secondary" onPress={() => show('discover')}>
            {t('Discover plugins')}
          </Button>
        </EmptyState>
      )}
      {tab === 'installed' && packages && packages.length > 0 && (
        <ul className={LIST_CLASS}>
          {packages.map((plugin) => (
            <AgentPluginRow key={plugin.target} plugin={plugin} plugins={plugins} />
          ))}
        </ul>
      )}
      {tab === 'discover' && (
        <>
          <Button variant="secondary" onPress={() => openExternalWithToast(docsUrl)}>
            {t('Browse plugins')}
            <ExternalLink aria-hidden />
          </Button>
          <PanelForm className="flex items-end gap-2" isEdited={typed.trim() !== ''} onSubmit={install}>
            <TextField
              label={t('Package')}
              className={MONO_FIELD_CLASS}
              placeholder="name@version"
              value={typed}
              onChange={setTyped}
            />
            <Button type="submit" isDisabled={!canInstall} isPending={operation?.action === 'install'}>
              {t('Install')}
            </Button>
          </PanelForm>
          <Hint>{t('Plugins run with your permissions. Install only plugins you trust.')}</Hint>
        </>
      )}
      {plugins.hasChanged && <Hint>{t('Running threads keep the plugins they started with.')}</Hint>}
    </div>
  )
}

function AgentPluginRow({ plugin, plugins }: { plugin: AgentPluginPackage; plugins: Plugins }) {
  const { target, version, latestVersion, status, server, terminal, outdated } = plugin
  const running = plugins.operation?.target === target ? plugins.operation.action : undefined
  const isUpdating = running === 'update' || plugin.updating === true
  const isBusy = plugins.isDisabled || plugins.isHostUpdating
  const state = { failed: t("Couldn't load"), configured: t('Configured') }[status] ?? t('Installed')
  const tags = [
    server && t('Server'),
    terminal && t('Terminal'),
    outdated && !isUpdating && t('Update available'),
  ]

  async function remove() {
    const question = {
      title: t('Remove the plugin?'),
      body: t('The agent will no longer load {target}.', { target }),
      confirmLabel: t('Remove'),
    }
    if (await askToConfirm(question)) await plugins.run({ action: 'remove', target })
  }

  return (
    <li className="flex items-center gap-2 py-2 ps-3 pe-1.5">
      <div className="min-w-0 flex-1 text-xs text-muted">
        <p className="wrap-anywhere">
          <span className="me-2 text-sm font-medium text-foreground">{target}</span>
          {[version, latestVersion].flatMap((each) => (each ? formatPluginVersion(each) : [])).join(' → ')}
        </p>
        <p>
          <span className={status === 'failed' ? 'text-danger' : ''}>{state}</span>
          {tags.map((tag) => tag && ` · ${tag}`)}
        </p>
        {terminal && !server && <p>{t("It works only in the agent's terminal interface.")}</p>}
      </div>
      {isUpdating && (
        <p role="status" className="flex items-center gap-1.5 text-xs text-muted">
          <PixelLoader size="xs" />
          {latestVersion
            ? t('Updating to {version}…', { version: formatPluginVersion(latestVersion) })
            : t('Updating…')}
        </p>
      )}
      {outdated && !isUpdating && (
        <Button
          variant="secondary"
          aria-label={t('Update {name}', { name: target })}
          isDisabled={isBusy}
          onPress={() => void plugins.run({ action: 'update', target })}
        >
          {t('Update')}
        </Button>
      )}
      <IconButton
        label={t('Remove {name}', { name: target })}
        isDisabled={isBusy}
        isPending={running === 'remove'}
        onPress={() => void remove()}
      >
        <Trash2 className="text-danger" />
      </IconButton>
    </li>
  )
}

/** Formats a plugin's version. Plugins from git have a commit hash instead of a version. */
const formatPluginVersion = (version: string) =>
  /^([\da-f]{40}|[\da-f]{64})$/i.test(version) ? version.slice(0, 7) : `v${version}`
