import type { ComponentType } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { notBuiltView } from '../../contracts/notBuilt.ts'
import { createDeferredComponent } from '../../frame/deferred/createDeferredComponent.tsx'
import { notBuiltPage } from '../NotBuiltPage.tsx'
import { isAgentSection, type NamedSectionId, type SettingsSectionId } from '../sections.ts'
import type { HostPageProps } from './machineChoice.ts'

/*
 * The page of each section. Every page loads on first use: `page(() => import('…').then((m) => m.ItsPage))`.
 */

type Page<Props = object> = ComponentType<Props> & { preload?: () => Promise<void> }

export const page = createDeferredComponent

type OpensAgent = { onOpenAgentSettings: (kind: string) => void }
type ExtensionPageProps = { connectionKey?: string | undefined; hostPlatform?: string | undefined }
export type ArchivedMachineProps = { machineId: string; onMachineChange: (machineId: string) => void }

/** What the router gives to the pages that need more than their section. */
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
  mcpServers: { local: boolean; connectionKey?: string | undefined }
  crews: { machineKey: string }
  remoteServers: { onOpenDesktopSettings: (desktopId?: string) => void }
}

export type PlainSectionId = Exclude<NamedSectionId, keyof PageProps>

export const SETTINGS_SECTION_PAGES: {
  [Id in NamedSectionId]: Page<Id extends keyof PageProps ? PageProps[Id] : object>
} = {
  profile: notBuiltPage('profile'),
  workspaces: notBuiltPage('workspaces'),
  general: notBuiltPage('general'),
  appearance: notBuiltPage('appearance'),
  audio: notBuiltPage('audio'),
  notifications: notBuiltPage('notifications'),
  privacy: notBuiltPage('privacy'),
  shortcuts: notBuiltPage('shortcuts'),
  terminal: notBuiltPage('terminal'),
  threads: notBuiltPage('threads'),
  git: notBuiltPage('git'),
  worktrees: notBuiltPage('worktrees'),
  search: notBuiltPage('search'),
  browser: notBuiltPage('browser'),
  archived: notBuiltPage('archived'),
  agents: notBuiltPage('agents'),
  agentsGeneral: notBuiltPage('agentsGeneral'),
  acpRegistry: notBuiltPage('acpRegistry'),
  ai: notBuiltPage('ai'),
  skills: notBuiltPage('skills'),
  memory: notBuiltPage('memory'),
  mcpServers: notBuiltPage('mcpServers'),
  plugins: notBuiltPage('plugins'),
  crews: notBuiltPage('crews'),
  usage: notBuiltPage('usage'),
  import: notBuiltPage('import'),
  remoteAccess: notBuiltPage('remoteAccess'),
  remoteServers: notBuiltPage('remoteServers'),
  changelog: notBuiltPage('changelog'),
  about: notBuiltPage('about'),
  dev: notBuiltPage('dev'),
}

export const AgentKindPage: Page<{ agentKind: string; onOpenProfile: (kind: string) => void }> =
  notBuiltPage('agents')

export const ArchivedMachineBar: Page<ArchivedMachineProps> = notBuiltView('machine of archived threads')

/** For the moment between pointing at a section and pressing it. */
export function preloadSettingsPage(section: SettingsSectionId): void {
  const loading = (isAgentSection(section) ? AgentKindPage : SETTINGS_SECTION_PAGES[section]).preload?.()
  if (loading) ignoreFailure(loading)
}
