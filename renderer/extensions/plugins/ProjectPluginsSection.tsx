/*
 * Lists the installed plugins that a project may override, each with a choice between the general
 * setting, on and off. The rows combine three sources: the localized plugins at the project's
 * location, the shared settings with their general state, and the project's own overrides. Choices
 * are written through the group writers, which take the project's id, and nothing is kept in local
 * state. For a project on another host, a hint replaces the list.
 */
import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import {
  findInstalledPlugin,
  isPluginOutsideProjectOverrides,
} from '../../contracts/settings/installedPlugins.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { Select } from '../../frame/controls/select/Select.tsx'
import { t } from '../../frame/text/t.ts'
import { setGroupPluginOverride, setGroupPluginOverrides } from '../../settings/project/groupWriters.ts'
import { SettingDifferenceNotice } from '../../settings/project/SettingDifferenceNotice.tsx'
import { SettingScopeNote } from '../../settings/project/SettingScopeNote.tsx'
import { SettingsPage } from '../../frame/controls/SettingsForm.tsx'
import { isOnThisHost } from '../../threads/actions/worktrees/isOnThisHost.ts'
import { PluginIcon } from './PluginIcon.tsx'
import { useLocalizedPlugins } from './useLocalizedPlugins.ts'

/** Lets the user turn plugins on or off for one project, regardless of the general settings. */
export function ProjectPluginsSection({ project }: { project: Project }) {
  // The home project gets no such section at all, not even the hint.
  if (isHomeProject(project)) return null
  return (
    <SettingsPage title={t('Plugins')} description={t('Plugins that agents can use in this project.')}>
      {isOnThisHost(project.location) ? (
        <PluginOverrides project={project} />
      ) : (
        <p className="text-sm text-muted">{t("Choose these on the project's machine.")}</p>
      )}
    </SettingsPage>
  )
}

/**
 * An override has three states: true, false, or missing, which means that the general setting
 * applies. False and missing must not be mixed up, because a plugin can be on in general and off
 * here.
 */
function PluginOverrides({ project }: { project: Project }) {
  const { id, location, pluginOverrides = {} } = project
  const installed = useSharedSettingsStore((settings) => settings.installedPlugins)
  // Returning an empty array from `flatMap` drops a plugin. This happens if the settings have no
  // entry for it, or if project overrides don't apply to it. For the others, `isOnElsewhere` keeps
  // the general state, which the label of the default option shows.
  const entries = useLocalizedPlugins(location).flatMap((localized) => {
    const state = findInstalledPlugin(localized.plugin, installed)
    return state && !isPluginOutsideProjectOverrides(localized.plugin)
      ? { ...localized, isOnElsewhere: state.enabled }
      : []
  })
  // For the comparison, a project without overrides is read as an empty record. Applying
  // everywhere hands over this project's whole record, not a single plugin's choice.
  return (
    <>
      <SettingScopeNote projectId={id} scope="shared" />
      <SettingDifferenceNotice
        projectId={id}
        setting={t('Plugins')}
        read={(member) => member.pluginOverrides ?? {}}
        onApplyEverywhere={() => setGroupPluginOverrides(id, pluginOverrides)}
      />
      {entries.length === 0 && <p className="text-sm text-muted">{t('No plugins are installed.')}</p>}
      <ul className="divide-y divide-separator">
        {entries.map(({ plugin, name, description, isOnElsewhere }) => {
          // A plain lookup would find inherited members for a plugin named like one, such as
          // 'constructor', and show it as switched on.
          const override = Object.hasOwn(pluginOverrides, plugin.name)
            ? pluginOverrides[plugin.name]
            : undefined
          // For a plugin that is on in general and has the override false, the selection is 'off',
          // and the first option reads "Default: on". Choosing that option writes null, which
          // stands for no override, while 'off' writes false.
          return (
            <li key={plugin.name} className="flex flex-wrap items-center gap-3 py-2">
              <PluginIcon pluginId={plugin.name} pluginRoot={plugin.root} />
              <div className="min-w-40 flex-1">
                <p className="truncate text-sm font-medium">{name}</p>
                <p className="line-clamp-2 text-xs text-muted">{description}</p>
              </div>
              <Select
                aria-label={t('Use {name} in this project', { name })}
                className="min-w-40 max-w-full"
                options={[
                  { id: 'inherit', label: isOnElsewhere ? t('Default: on') : t('Default: off') },
                  { id: 'on', label: t('On') },
                  { id: 'off', label: t('Off') },
                ]}
                value={override === undefined ? 'inherit' : override ? 'on' : 'off'}
                onChange={(choice) =>
                  setGroupPluginOverride(id, plugin.name, choice === 'inherit' ? null : choice === 'on')
                }
              />
            </li>
          )
        })}
      </ul>
    </>
  )
}
