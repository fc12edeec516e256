import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import type { SettingsMachine } from '../agents/machines/buildSettingsMachines.ts'
import { agentKindOfSection, agentSectionId, isAgentSection, type SettingsSectionId } from '../sections.ts'
import { crewsMachineKey, hostPageProps } from './machineChoice.ts'
import { AgentKindPage, type ArchivedMachineProps, SETTINGS_SECTION_PAGES as Pages } from './sectionPages.ts'

export type SectionRouterProps = {
  section: SettingsSectionId
  /** Opens a section without adding a step for the back button. */
  openSection: (section: SettingsSectionId) => void
  openDesktopSettings: (desktopId?: string) => void
  archivedMachineProps: ArchivedMachineProps
  machine: SettingsMachine | undefined
}

/** Renders the page of a section for the selected machine. The parent must remount it when either changes. */
export function SettingsSectionRouter({ section, machine, ...props }: SectionRouterProps) {
  const openAgent = (kind: string) => props.openSection(agentSectionId(kind))
  if (isAgentSection(section))
    return <AgentKindPage agentKind={agentKindOfSection(section)} onOpenProfile={openAgent} />

  const isRemote = isRemoteHttpWebsocketTransport()
  // In a remote session, the window's own host has a `desktopId`, too. These pages expect a connection key
  // only for a paired host.
  const connectionKey = machine?.desktopId
  const paired = {
    connectionKey: machine?.ref.host === 'remote' ? connectionKey : undefined,
    hostPlatform: machine?.platform,
  }

  switch (section) {
    case 'git':
    case 'worktrees':
    case 'search':
    case 'threads': {
      const Page = Pages[section]
      return <Page {...hostPageProps(machine, isRemote)} />
    }
    case 'agentsGeneral':
    case 'acpRegistry': {
      const Page = Pages[section]
      return <Page onOpenAgentSettings={openAgent} />
    }
    case 'archived':
      return <Pages.archived {...props.archivedMachineProps} />
    case 'plugins':
      return <Pages.plugins {...paired} />
    case 'skills':
      return <Pages.skills {...(!isRemote && paired)} />
    case 'ai':
      return <Pages.ai connectionKey={isRemote ? undefined : connectionKey} />
    case 'import':
      return <Pages.import connectionKey={isRemote ? undefined : paired.connectionKey} />
    case 'memory':
      return <Pages.memory {...(!isRemote && machine && hostPageProps(machine, false))} />
    case 'mcpServers':
      return <Pages.mcpServers local={machine?.kind === 'local' && !isRemote} connectionKey={connectionKey} />
    case 'crews':
      return <Pages.crews machineKey={crewsMachineKey(machine)} />
    case 'remoteServers':
      return <Pages.remoteServers onOpenDesktopSettings={props.openDesktopSettings} />
    default: {
      const Page = Pages[section]
      return <Page />
    }
  }
}
