/*
 * Turns section ids into entries for the settings navigation, with an icon, a label and a group.
 * The tables hold untranslated messages, and the functions translate them with t on each call.
 * listSettingsSectionGroups keeps what this window can show, and useSettingsSectionList flattens
 * its result and puts the agent pages in front of the other sections about agents.
 */
import {
  Archive,
  Bell,
  Blocks,
  BookOpen,
  Bot,
  Brain,
  CircleUser,
  Code,
  FolderGit2,
  Gauge,
  GitBranch,
  Globe,
  Import as ImportIcon,
  Info,
  Keyboard,
  Layers,
  type LucideIcon,
  MessagesSquare,
  Mic,
  Palette,
  Plug,
  Radio,
  ScrollText,
  Search,
  Server,
  Settings2,
  Shield,
  SlidersHorizontal,
  Sparkles,
  SquareTerminal,
  Store,
  Users,
} from 'lucide-react'
import type { ReactNode } from 'react'
import { AgentProviderIcon } from '../agents/icon/AgentProviderIcon.tsx'
import { type Message, msg, t } from '../frame/text/t.ts'
import { isDevBuild } from '../runtime/bridge.ts'
import { isRemoteHttpWebsocketTransport } from '../runtime/clientRuntime.ts'
import {
  agentSectionId,
  isSettingsSectionVisible,
  type NamedSectionId,
  type SettingsSectionId,
} from './sections.ts'
import { useInstalledAgents } from './useInstalledAgents.ts'

/**
 * The label is text that is ready to show: translated for named sections, and taken from the
 * agent's status for agent pages.
 */
export type SettingsSectionEntry = { id: SettingsSectionId; icon: ReactNode; label: string }
export type SettingsSectionGroup = { id: string; label: string; sections: SettingsSectionEntry[] }

/**
 * The Record type demands an entry for each NamedSectionId, so a new id doesn't compile until it
 * has a label and an icon here.
 */
const SECTIONS: Record<NamedSectionId, [Message, LucideIcon]> = {
  profile: [msg('Profile', 'page of the user'), CircleUser],
  workspaces: [msg('Workspaces'), Layers],
  general: [msg('General'), Settings2],
  appearance: [msg('Appearance'), Palette],
  audio: [msg('Audio'), Mic],
  notifications: [msg('Notifications'), Bell],
  privacy: [msg('Privacy'), Shield],
  shortcuts: [msg('Shortcuts'), Keyboard],
  terminal: [msg('Terminal'), SquareTerminal],
  threads: [msg('Threads'), MessagesSquare],
  git: [msg('Git'), GitBranch],
  worktrees: [msg('Worktrees'), FolderGit2],
  search: [msg('Search'), Search],
  browser: [msg('Browser'), Globe],
  archived: [msg('Archived threads'), Archive],
  agents: [msg('Agents'), Bot],
  agentsGeneral: [msg('Agent settings'), SlidersHorizontal],
  acpRegistry: [msg('Agent registry'), Store],
  ai: [msg('AI helpers'), Sparkles],
  skills: [msg('Skills'), BookOpen],
  memory: [msg('Memory'), Brain],
  mcpServers: [msg('MCP servers'), Plug],
  plugins: [msg('Plugins'), Blocks],
  crews: [msg('Crews'), Users],
  usage: [msg('Usage'), Gauge],
  import: [msg('Import'), ImportIcon],
  remoteAccess: [msg('Remote access'), Radio],
  remoteServers: [msg('Hosts'), Server],
  changelog: [msg('Changelog'), ScrollText],
  about: [msg('About'), Info],
  dev: [msg('Developer'), Code],
}

/**
 * The order here is the order in the navigation. Unlike SECTIONS, the type doesn't require every
 * id, so an id left out is simply not listed. agentsGeneral and acpRegistry are absent because
 * useSettingsSectionList adds them.
 */
const GROUPS: [id: string, label: Message, sections: NamedSectionId[]][] = [
  [
    'personal',
    msg('Personal'),
    ['profile', 'workspaces', 'general', 'appearance', 'audio', 'notifications', 'privacy', 'shortcuts'],
  ],
  [
    'workspace',
    msg('Workspace'),
    ['terminal', 'threads', 'git', 'worktrees', 'search', 'browser', 'archived'],
  ],
  ['agents', msg('Agents'), ['ai', 'skills', 'memory', 'mcpServers', 'plugins', 'crews', 'usage', 'import']],
  ['remote', msg('Remote'), ['remoteAccess', 'remoteServers']],
  ['about', msg('About'), ['changelog', 'about', 'dev']],
]

export const settingsSectionLabel = (id: NamedSectionId): string => t(SECTIONS[id][0])

export function settingsSectionEntry(id: NamedSectionId): SettingsSectionEntry {
  // The capital letter matters: JSX would take a lowercase name for an HTML element.
  const Icon = SECTIONS[id][1]
  return { id, icon: <Icon aria-hidden />, label: settingsSectionLabel(id) }
}

/** Returns the sections that this window shows, by group. The tree of agents isn't included. */
export function listSettingsSectionGroups(): SettingsSectionGroup[] {
  const remoteSession = isRemoteHttpWebsocketTransport()
  // The developer page needs its own condition, because isSettingsSectionVisible knows nothing
  // about the kind of build.
  const isShown = (id: NamedSectionId) =>
    isSettingsSectionVisible(id, remoteSession) && (id !== 'dev' || isDevBuild())
  // Groups are filtered last, so no heading is left without sections. In a remote session that
  // can't manage remote environments, both sections of the remote group are hidden and the group
  // goes, too.
  return GROUPS.map(([id, label, sections]) => ({
    id,
    label: t(label),
    sections: sections.filter(isShown).map(settingsSectionEntry),
  })).filter(({ sections }) => sections.length > 0)
}

/** Every section in one list, with a page for each agent that is installed on this machine. */
export function useSettingsSectionList(): SettingsSectionEntry[] {
  const { installedAgents } = useInstalledAgents(undefined)
  const agentPages = [
    settingsSectionEntry('agentsGeneral'),
    settingsSectionEntry('acpRegistry'),
    ...installedAgents.map(({ kind, icon, label }) => ({
      id: agentSectionId(kind),
      icon: <AgentProviderIcon kind={kind} icon={icon} fallbackLabel={label} className="size-4" />,
      label,
    })),
  ]
  // The agent pages are attached to the group with the id agents, so they would disappear if that
  // group were renamed or dropped as empty.
  return listSettingsSectionGroups().flatMap(({ id, sections }) =>
    id === 'agents' ? [...agentPages, ...sections] : sections,
  )
}
