/*
 * Shows one plugin with its switches, skills, servers, accounts and removal. What is on or off is
 * derived from the installed plugins, and each change goes through the PluginHost from the
 * context, so the same view serves this device and a paired host. Rejected changes end up as
 * toasts, while errors of a catalog package appear in its own section. "Try it" leaves the page:
 * it prepares a message in the composer and closes the settings.
 */
import { ArrowLeft, Play } from 'lucide-react'
import { useState } from 'react'
import type { PluginInstallation } from '../../../contracts/records/extensions/plugin.ts'
import {
  isPluginAvailableOn,
  isPluginMcpServerEnabled,
  isPluginSkillEnabled,
  pluginCoreSkill,
  resolvePluginState,
} from '../../../contracts/settings/installedPlugins.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { seedComposerFromNote } from '../../../files/notes/seedComposerFromNote.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { SwitchLabel } from '../../../frame/controls/SwitchLabel.tsx'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { useCompactLayout } from '../../../runtime/values/viewport.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'
import { PluginAccountsSection, PluginServerConnectButton } from '../accounts/PluginAccountsSection.tsx'
import { usePluginAccounts } from '../accounts/usePluginAccounts.ts'
import { ComputerUsePluginSettings } from '../computerUse/ComputerUsePluginSettings.tsx'
import { describePluginIssue } from '../describePluginIssue.ts'
import { useDisabledBuiltInMcpServers, useInstalledPlugins, usePluginHost } from '../host/pluginHost.tsx'
import type { LocalizedPlugin } from '../localizePlugin.ts'
import { RemovePackageDialog } from '../marketplace/RemovePackageDialog.tsx'
import { PluginIcon } from '../PluginIcon.tsx'
import { isPluginReadyToTry } from './isPluginReadyToTry.ts'
import { PluginDetailRow, PluginDetailSection } from './PluginDetailSection.tsx'
import { resolveComposerSeedProject } from './resolveComposerSeedProject.ts'

/** How the plugin was installed from a catalog, and the actions for that installation. */
export type CatalogPackage = {
  /**
   * The record of the installation, from which the section shows the catalog's name and the
   * revision.
   */
  receipt: PluginInstallation
  busy: boolean
  error: string | undefined
  /**
   * Undefined if no category is known; the line of facts then simply omits it.
   */
  entryCategory: string | undefined
  onReview: () => void
  /**
   * Called only after the user has confirmed the removal, so the implementation doesn't have to
   * ask again.
   */
  onRemove: () => void
}

type Props = {
  plugin: LocalizedPlugin
  hostPlatform: string
  /**
   * Undefined for a plugin that didn't come from a catalog. The view then shows a plain Remove
   * section instead, provided the plugin is installed.
   */
  catalogPackage: CatalogPackage | undefined
  onBack: () => void
}

export function PluginDetailView({ plugin: localized, hostPlatform, catalogPackage, onBack }: Props) {
  // The texts and ids for display come from the localized lists, whereas settings and host calls
  // take the original plugin. The id of a localized skill is what the host expects as the skill's
  // folder.
  const { plugin, name, description, skills, mcpServers } = localized
  const host = usePluginHost()
  // Undefined if the plugin isn't installed. All switches are then off and those of skills and
  // servers are disabled, but the main switch still works, because enablePlugin also covers a
  // plugin that isn't installed yet.
  const state = resolvePluginState(plugin, useInstalledPlugins())
  const disabledServers = useDisabledBuiltInMcpServers()
  const accounts = usePluginAccounts(plugin)
  const isCompact = useCompactLayout()
  // On a system that the plugin doesn't support, the main switch is disabled and a warning is
  // shown, but the plugin can still be removed.
  const isSupported = isPluginAvailableOn(plugin, hostPlatform)
  const isOn = state?.enabled === true
  // Not offered for a paired host, because tryPlugin reads the shared settings of this device and
  // fills its composer.
  const canTry = !host.isRemote && isPluginReadyToTry(plugin, hostPlatform, state, disabledServers)
  // Event handlers don't wait for the result, so a rejected promise has to be caught here to reach
  // the user as a toast.
  const act = (work: Promise<unknown>) => void work.catch(showFailure)

  return (
    <div className="mx-auto w-full max-w-180 space-y-4">
      {/* A phone's header has its own back button. */}
      {!isCompact && (
        <Button autoFocus variant="ghost" className="-ms-2.5" onPress={onBack}>
          <ArrowLeft />
          {t('Plugins')}
        </Button>
      )}
      <header className="flex flex-wrap items-center gap-4">
        <PluginIcon pluginId={plugin.name} pluginRoot={plugin.root} className="size-14" />
        <div className="min-w-40 flex-1">
          <h1 className="truncate text-xl font-semibold">{name}</h1>
          <p className="text-sm text-muted">{description}</p>
        </div>
        <div className="flex items-center gap-3">
          {canTry && (
            <Button variant="secondary" onPress={() => act(tryPlugin(localized, hostPlatform))}>
              <Play />
              {t('Try it')}
            </Button>
          )}
          <SwitchLabel
            aria-label={isOn ? t('Turn off {name}', { name }) : t('Turn on {name}', { name })}
            isSelected={isOn}
            isDisabled={!isSupported}
            onChange={(enabled) =>
              act(enabled ? host.enablePlugin(plugin) : host.setPluginEnabled(plugin, false))
            }
          />
        </div>
      </header>
      {!isSupported && <p className="text-sm text-warning">{t("This plugin doesn't run on this system.")}</p>}
      {plugin.diagnostics.map((issue) => (
        <p
          key={`${issue.code}:${issue.target}`}
          className="text-sm wrap-anywhere whitespace-pre-wrap text-warning"
        >
          {describePluginIssue(issue)}
        </p>
      ))}

      {skills.length > 0 && (
        <PluginDetailSection title={t('Skills')} count={skills.length}>
          <ul className="divide-y divide-separator">
            {skills.map((skill) => (
              <PluginDetailRow key={skill.id} name={skill.name} description={skill.description}>
                <SwitchLabel
                  aria-label={t('Use {name}', { name: skill.name })}
                  isSelected={state !== undefined && isPluginSkillEnabled(plugin, state, skill.id)}
                  isDisabled={!isOn}
                  onChange={(enabled) => act(host.setPluginSkillEnabled(plugin, skill.id, enabled))}
                />
              </PluginDetailRow>
            ))}
          </ul>
        </PluginDetailSection>
      )}
      {mcpServers.length > 0 && (
        <PluginDetailSection title={t('MCP servers')} count={mcpServers.length}>
          <ul className="divide-y divide-separator">
            {mcpServers.map((server) => {
              // The displayed list can contain servers that aren't in plugin.mcpServers. Those get
              // no switch here, because the per-server setting applies to the plugin's own
              // servers.
              const isOwn = plugin.mcpServers.some((own) => own.name === server.id)
              // Connects the row's name with its connect button, which uses the id as its label. A
              // server "docs" gets "plugin-server-docs".
              const labelId = `plugin-server-${server.id}`
              return (
                <PluginDetailRow
                  key={server.id}
                  name={server.name}
                  nameId={labelId}
                  description={server.description}
                >
                  {isOn && accounts.isRemoteServer(server.id) && accounts.canBegin && (
                    <PluginServerConnectButton
                      state={accounts.stateFor(server.id)}
                      labelledBy={labelId}
                      isPending={accounts.isPending(server.id)}
                      isDisabled={accounts.isBusy}
                      onConnect={() => accounts.connect(server.id)}
                      onDisconnect={() => accounts.disconnect(server.id)}
                    />
                  )}
                  {isOwn && (
                    <SwitchLabel
                      aria-label={t('Use {name}', { name: server.name })}
                      isSelected={state !== undefined && isPluginMcpServerEnabled(plugin, state, server.id)}
                      isDisabled={!isOn}
                      onChange={(enabled) => act(host.setPluginMcpServerEnabled(plugin, server.id, enabled))}
                    />
                  )}
                </PluginDetailRow>
              )
            })}
          </ul>
        </PluginDetailSection>
      )}
      {isOn && <PluginAccountsSection plugin={plugin} accounts={accounts} />}
      {plugin.name === 'computer-use' && <ComputerUsePluginSettings />}
      {catalogPackage ? (
        <CatalogPackageSection name={name} {...catalogPackage} />
      ) : (
        state && (
          <PluginDetailSection
            title={t('Remove')}
            description={t('The plugin stays in its folder and can be added again.')}
          >
            <div className="pt-2">
              <Button variant="danger-soft" onPress={() => act(host.uninstallPlugin(plugin))}>
                {t('Remove')}
              </Button>
            </div>
          </PluginDetailSection>
        )
      )}
    </div>
  )
}

/**
 * Shows where the package came from, with its update check and removal. Unlike the plain Remove
 * section, which uninstalls at once, this one opens a confirmation first. Both buttons are
 * disabled while an action runs, and its error appears below them.
 */
function CatalogPackageSection({ name, onRemove, ...shown }: CatalogPackage & { name: string }) {
  const { receipt, busy, error, entryCategory, onReview } = shown
  const [isRemoving, setRemoving] = useState(false)
  // Missing parts leave no stray separator: a catalog "Team" with revision "r7" and no category
  // gives "Team · r7".
  const facts = [receipt.catalogName, entryCategory, receipt.revision].filter(Boolean).join(' · ')
  return (
    <PluginDetailSection title={t('Package')} description={facts}>
      <div className="flex gap-2 pt-2">
        <Button variant="secondary" isDisabled={busy} onPress={onReview}>
          {t('Check for an update')}
        </Button>
        <Button variant="danger-soft" isPending={busy} isDisabled={busy} onPress={() => setRemoving(true)}>
          {t('Remove')}
        </Button>
      </div>
      <FormError text={error} />
      {isRemoving && (
        <RemovePackageDialog
          name={name}
          onClose={() => setRemoving(false)}
          onConfirm={() => {
            // The dialog closes before the removal starts, so progress is visible on the Remove
            // button and a failure in the text below it.
            setRemoving(false)
            onRemove()
          }}
        />
      )}
    </PluginDetailSection>
  )
}

/** Opens a new thread whose message starts with the plugin's core skill. */
async function tryPlugin({ plugin }: LocalizedPlugin, hostPlatform: string): Promise<void> {
  const core = pluginCoreSkill(plugin)
  // Can take a while or fail. A failure rejects the whole function, and act shows it as a toast.
  const project = await resolveComposerSeedProject()
  // Read the settings only now, because they may have changed while the project was being looked up.
  const { installedPlugins, disabledBuiltInMcpServers } = useSharedSettingsStore.getState()
  // The state shown when the button was pressed may be outdated, so it is resolved again from the
  // settings just read.
  const state = resolvePluginState(plugin, installedPlugins)
  // Repeats the check that made the button appear. If the plugin was turned off in the meantime,
  // or has no core skill, nothing happens and the settings stay open.
  if (!core || !isPluginReadyToTry(plugin, hostPlatform, state, disabledBuiltInMcpServers)) return
  const { builtInMcpServerIds } = plugin.quorvane
  // A core skill in the folder "draw" gives the message "/draw Show me what you can do here." in
  // the user's language. If the plugin names no built-in servers, the spread adds nothing and
  // enableMcpServerIds is absent instead of undefined.
  seedComposerFromNote(project.id, `/${core.folder} ${t('Show me what you can do here.')}`, {
    bindLeadingSkill: true,
    leadingSkillPluginId: plugin.name,
    ...(builtInMcpServerIds && { enableMcpServerIds: builtInMcpServerIds }),
  })
  // Comes last, so the settings are left only once the message has been handed to the composer.
  usePanelStore.getState().closeSettings()
}
