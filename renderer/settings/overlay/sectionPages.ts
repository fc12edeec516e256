/*
 * Maps each named section to a page component whose code is imported on first use, and declares
 * the props that each page takes. The section router picks a page from the map and fills in those
 * props, while sections of single agents share one page outside the map. `page` wraps each import,
 * so the wait for the host applies to all of them alike. A page can also be loaded before it is
 * shown.
 */
import type { ComponentType } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { createDeferredComponent } from '../../shell/deferred/createDeferredComponent.tsx'
import { whenPageIsServed } from '../../shell/deferred/pageServer.ts'
import { isBrowserHost } from '../../runtime/clientRuntime.ts'
import { isAgentSection, type NamedSectionId, type SettingsSectionId } from '../sections.ts'
import type { HostPageProps } from './machineChoice.ts'

/*
 * The page of each section. Every page loads on first use: `page(() => import('…').then((m) => m.ItsPage))`.
 */

type Page<Props = object> = ComponentType<Props> & { preload?: () => Promise<void> }

/**
 * Creates a page that loads on first use. Some browsers remember a failed import and never retry it, so this
 * waits until the host is reachable, unless a service worker has a copy of all modules.
 */
function page<Props extends object>(load: () => Promise<ComponentType<Props>>) {
  // These checks run when the page is loaded, not when the map is built, so they see the state of
  // the service worker and the host at that moment.
  return createDeferredComponent(async () => {
    // `controller` is null as long as no service worker controls this window, for example on a
    // first visit, even if one is being installed. The `in` check comes first because browsers
    // leave out `serviceWorker` in insecure contexts, where reading `controller` would throw.
    const hasCopy = 'serviceWorker' in navigator && navigator.serviceWorker.controller !== null
    // The wait must come before `load()`, because calling `load` starts the import. Outside a
    // browser host, or with a controlling service worker, the import starts at once.
    if (isBrowserHost() && !hasCopy) await whenPageIsServed()
    return load()
  })
}

type OpensAgent = { onOpenAgentSettings: (kind: string) => void }
/**
 * Both fields are optional: in a remote session, the router passes neither of them to the skills
 * page.
 */
type ExtensionPageProps = { connectionKey?: string | undefined; hostPlatform?: string | undefined }
/**
 * Shared by the archived page and `ArchivedMachineBar`, so that both take the selected machine and
 * its callback in the same form.
 */
export type ArchivedMachineProps = { machineId: string; onMachineChange: (machineId: string) => void }

/**
 * Lists only the sections whose pages take props. A section added here also needs its own case in
 * `SettingsSectionRouter`, because the default case there renders the page without props. If all
 * its props are optional, the compiler won't report a forgotten case.
 */
type PageProps = {
  git: HostPageProps
  worktrees: HostPageProps
  search: HostPageProps
  threads: HostPageProps
  memory: HostPageProps
  archived: ArchivedMachineProps
  agentsGeneral: OpensAgent
  acpRegistry: OpensAgent
  ai: { connectionKey?: string | undefined }
  import: { connectionKey?: string | undefined }
  skills: ExtensionPageProps
  plugins: ExtensionPageProps
  /**
   * `local` is true only for this window's own machine outside a remote session. The connection
   * key can be set in either case.
   */
  mcpServers: { local: boolean; connectionKey?: string | undefined }
  /**
   * The key is "unavailable" if the selected machine no longer exists, so the page has to expect a
   * value that belongs to no machine.
   */
  crews: { machineKey: string }
  remoteServers: { onOpenDesktopSettings: (desktopId?: string) => void }
}

/**
 * The sections whose pages need no props, derived from `PageProps` so that the two can't drift
 * apart.
 */
export type PlainSectionId = Exclude<NamedSectionId, keyof PageProps>

/**
 * The mapped type requires an entry for each named section, so a new section id without a page
 * doesn't compile. It also checks that each imported component fits the props declared for its id.
 */
export const SETTINGS_SECTION_PAGES: {
  [Id in NamedSectionId]: Page<Id extends keyof PageProps ? PageProps[Id] : object>
} = {
  profile: page(() => import('../../usage/profile/ProfileSettings.tsx').then((m) => m.ProfileSettings)),
  workspaces: page(() =>
    import('../pages/workspaces/WorkspacesSettingsPage.tsx').then((m) => m.WorkspacesSettingsPage),
  ),
  general: page(() => import('../pages/general/GeneralSettings.tsx').then((m) => m.GeneralSettings)),
  appearance: page(() =>
    import('../pages/appearance/AppearanceSettings.tsx').then((m) => m.AppearanceSettings),
  ),
  audio: page(() => import('../pages/audio/AudioSettingsPage.tsx').then((m) => m.AudioSettingsPage)),
  notifications: page(() =>
    import('../pages/NotificationsSettings.tsx').then((m) => m.NotificationsSettings),
  ),
  privacy: page(() => import('../pages/PrivacySettings.tsx').then((m) => m.PrivacySettings)),
  shortcuts: page(() =>
    import('../pages/shortcuts/ShortcutsSettingsSection.tsx').then((m) => m.ShortcutsSettingsSection),
  ),
  terminal: page(() =>
    import('../pages/terminal/TerminalSettingsSection.tsx').then((m) => m.TerminalSettingsSection),
  ),
  threads: page(() => import('../pages/ThreadsSettingsSection.tsx').then((m) => m.ThreadsSettingsSection)),
  git: page(() => import('../pages/GitSettingsPage.tsx').then((m) => m.GitSettingsPage)),
  worktrees: page(() => import('../pages/WorktreesSettingsPage.tsx').then((m) => m.WorktreesSettingsPage)),
  search: page(() => import('../pages/SearchSettingsPage.tsx').then((m) => m.SearchSettingsPage)),
  browser: page(() => import('../pages/BrowserSettingsPage.tsx').then((m) => m.BrowserSettingsPage)),
  archived: page(() =>
    import('../pages/archived/ArchivedThreadsSettingsSection.tsx').then(
      (m) => m.ArchivedThreadsSettingsSection,
    ),
  ),
  agents: page(() => import('../agents/page/AgentsSettingsSection.tsx').then((m) => m.AgentsSettingsSection)),
  agentsGeneral: page(() =>
    import('../agents/general/AgentsGeneralSettings.tsx').then((m) => m.AgentsGeneralSettings),
  ),
  acpRegistry: page(() =>
    import('../agents/registry/AcpRegistrySettingsSection.tsx').then((m) => m.AcpRegistrySettingsSection),
  ),
  ai: page(() => import('../../agents/roles/AiRolesSettings.tsx').then((m) => m.AiRolesSettings)),
  skills: page(() =>
    import('../../extensions/skills/page/SkillsSettingsSection.tsx').then((m) => m.SkillsSettingsSection),
  ),
  memory: page(() => import('../../extensions/memory/MemorySettings.tsx').then((m) => m.MemorySettings)),
  mcpServers: page(() =>
    import('../../extensions/mcp/McpServersSettingsSection.tsx').then((m) => m.McpServersSettingsSection),
  ),
  plugins: page(() =>
    import('../../extensions/plugins/page/PluginsSettingsSection.tsx').then((m) => m.PluginsSettingsSection),
  ),
  crews: page(() =>
    import('../../extensions/crews/CrewsSettingsSection.tsx').then((m) => m.CrewsSettingsSection),
  ),
  usage: page(() => import('../../usage/settings/UsageSettingsPage.tsx').then((m) => m.UsageSettingsPage)),
  import: page(() => import('../pages/import/ImportSettingsPage.tsx').then((m) => m.ImportSettingsPage)),
  remoteAccess: page(() =>
    import('../hosts/remoteAccess/RemoteAccessSettings.tsx').then((m) => m.RemoteAccessSettings),
  ),
  remoteServers: page(() =>
    import('../hosts/servers/RemoteServersSection.tsx').then((m) => m.RemoteServersSection),
  ),
  changelog: page(() =>
    import('../pages/about/ChangelogSettingsSection.tsx').then((m) => m.ChangelogSettingsSection),
  ),
  about: page(() => import('../pages/about/AboutSettingsSection.tsx').then((m) => m.AboutSettingsSection)),
  dev: page(() => import('../pages/about/DevSettingsSection.tsx').then((m) => m.DevSettingsSection)),
}

/**
 * Kept outside the map because the map has keys only for named sections, while an agent's section
 * carries its kind in the id. The router extracts the kind and passes it as `agentKind`.
 */
export const AgentKindPage: Page<{ agentKind: string; onOpenProfile: (kind: string) => void }> = page(() =>
  import('../agents/page/AgentKindSettingsSection.tsx').then((m) => m.AgentKindSettingsSection),
)

export const UsageHostSelector: Page = page(() =>
  import('../../usage/settings/UsageHostSelector.tsx').then((m) => m.UsageHostSelector),
)

export const ArchivedMachineBar: Page<ArchivedMachineProps> = page(() =>
  import('../pages/archived/ArchivedMachineSelector.tsx').then((m) => m.ArchivedMachineSelector),
)

/** Loads a page in advance, for example when the user points at its section. */
export function preloadSettingsPage(section: SettingsSectionId): void {
  // Tells agent sections apart first, because they have no entry in the map. `preload` is optional
  // in the type, so the result may be undefined.
  const loading = (isAgentSection(section) ? AgentKindPage : SETTINGS_SECTION_PAGES[section]).preload?.()
  // Nobody awaits a preload, so a failed one would otherwise surface as an unhandled rejection.
  if (loading) ignoreFailure(loading)
}
