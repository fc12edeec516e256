/*
 * Defines which features can be recommended and how to tell whether the user already knows them.
 * Each entry in `hints` pairs its texts and a way to open the feature with predicates over a
 * `DiscoveryContext`. Those predicates get their facts through that argument, while the `open`
 * handlers reach into the stores or run a command only when called. `DISCOVERY_CATALOG` takes its
 * order from `FEATURE_USAGE_KEYS` and adds each key as the `id`, and `findDiscoveryHint` looks up
 * one entry for callers that hold just a name.
 */
import {
  AppWindow,
  CalendarClock,
  Columns3Cog,
  Download,
  GitBranch,
  GitPullRequest,
  Globe,
  type LucideIcon,
  MessageSquareCode,
  Mic,
  MousePointerClick,
  Network,
  Palette,
  Plug,
  Puzzle,
  Server,
  Sparkles,
  Users,
} from 'lucide-react'
import { FEATURE_USAGE_KEYS, type FeatureUsageKey } from '../../../frame/telemetry/featureUsageKeys.ts'
import { type Message, msg } from '../../../frame/text/t.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'
import { runRegisteredCommand } from '../runRegisteredCommand.ts'
import type { DiscoveryContext } from './useDiscoveryContext.ts'

/**
 * The `id` doubles as the key for the showing history, for hidden items and for recent changes to
 * the feature, so these all have to use the same `FeatureUsageKey`.
 */
export type DiscoveryHint = {
  id: FeatureUsageKey
  icon: LucideIcon
  /**
   * Stays a message here and is translated with `t` when an item is built from it, since this
   * table is created once, when the module loads.
   */
  pitch: Message
  action: Message
  /** Opens the place where the user finds the feature. */
  open: () => void
  /**
   * A true result takes the hint out of the recommendations. Announcements also call it to decide
   * whether an item is meant for this user.
   */
  isUsed: (context: DiscoveryContext) => boolean
  /** If omitted, the hint is always relevant. */
  isRelevant?: (context: DiscoveryContext) => boolean
}

/**
 * Returns a handler instead of opening the section at once: the table calls `settings('crews')`
 * while the module loads, and the store must not be touched until the handler runs.
 */
const settings = (section: string) => () => usePanelStore.getState().openSettingsSection(section)
/**
 * Crews and delegation need a second agent to hand work to, so one ready agent isn't enough.
 */
const hasTwoAgents = ({ readyAgents }: DiscoveryContext) => readyAgents >= 2
const isOnDesktop = ({ desktopHost }: DiscoveryContext) => desktopHost

/**
 * The `Record` over `FeatureUsageKey` makes a missing entry a type error, so a new key needs a
 * hint here before the catalog compiles.
 */
const hints: Record<FeatureUsageKey, Omit<DiscoveryHint, 'id'>> = {
  crews: {
    icon: Users,
    pitch: msg('Give an agent a crew: other agents with their own models, for the parts they do best.'),
    action: msg('Build a crew'),
    open: settings('crews'),
    // Having opened the settings section is enough, even if no crew was saved, because the user
    // has then found the feature.
    isUsed: ({ savedCrews, threadsWithCrew, seen }) =>
      savedCrews > 0 || threadsWithCrew || seen('settings:crews'),
    isRelevant: hasTwoAgents,
  },
  'chrome-extension': {
    icon: AppWindow,
    pitch: msg("Agents can work in your own Chrome, where you're already signed in."),
    action: msg('See plugins'),
    open: settings('plugins'),
    // Counts recorded runs, so this is false until the statistics are there.
    isUsed: ({ usedMcp }) => usedMcp('chrome'),
    // Needs both the desktop host and an agent whose host lists the server, as the hint would
    // otherwise lead to something that can't be used here.
    isRelevant: ({ desktopHost, givesAgents }) => desktopHost && givesAgents('chrome'),
  },
  'computer-use': {
    icon: MousePointerClick,
    pitch: msg('Agents can see this computer and use its programs.'),
    action: msg('Set it up'),
    open: settings('mcpServers'),
    // The name in the statistics has an underscore, while the server id on the next line has a
    // hyphen. Matching ignores case but doesn't treat the two characters as equal, so the
    // spellings can't be swapped.
    isUsed: ({ usedMcp }) => usedMcp('computer_use'),
    isRelevant: ({ desktopHost, givesAgents }) => desktopHost && givesAgents('computer-use'),
  },
  browser: {
    icon: Globe,
    pitch: msg('Open your app in the browser beside the thread that builds it.'),
    action: msg('Open the browser'),
    open: () => runRegisteredCommand('browser.toggle'),
    // Use by an agent counts as much as the user opening the panel or running the command.
    isUsed: ({ usedMcp, seen }) =>
      usedMcp('browser') || seen('panel:browser') || seen('command:browser.toggle'),
  },
  crossagents: {
    icon: Network,
    pitch: msg('An agent can delegate a task to another one, and continue with the result.'),
    action: msg('See MCP servers'),
    open: settings('mcpServers'),
    // Without statistics the count falls back to 0, and only the runs of the MCP server could make
    // this true, which need statistics too.
    isUsed: ({ stats, usedMcp }) => (stats?.insights.subagentRuns ?? 0) > 0 || usedMcp('crossagents'),
    isRelevant: hasTwoAgents,
  },
  worktrees: {
    icon: GitBranch,
    pitch: msg('Let threads work side by side, each in its own worktree.'),
    action: msg('Set it up'),
    open: settings('worktrees'),
    isUsed: ({ threadsInWorktree, seen }) => threadsInWorktree || seen('settings:worktrees'),
  },
  schedules: {
    icon: CalendarClock,
    pitch: msg('Have agents start on a schedule: every morning, or whenever you say.'),
    action: msg('Open schedules'),
    open: () => useAppStore.getState().openSchedules(),
    // The count is undefined while it loads or after a failed request. It then defaults to 0,
    // leaving the visit to the view as the only evidence.
    isUsed: ({ schedules = 0, seen }) => schedules > 0 || seen('view:schedules'),
  },
  'pull-requests': {
    icon: GitPullRequest,
    pitch: msg('Read, review and merge pull requests without leaving your threads.'),
    action: msg('Open pull requests'),
    open: () => useAppStore.getState().openPullRequests(),
    isUsed: ({ threadsWithPullRequest, seen }) => threadsWithPullRequest || seen('view:pullRequests'),
  },
  skills: {
    icon: Sparkles,
    pitch: msg('Write down once how something is done, as a skill that every agent can use.'),
    action: msg('See skills'),
    open: settings('skills'),
    isUsed: ({ stats, seen }) => (stats?.insights.skillsExplored ?? 0) > 0 || seen('settings:skills'),
  },
  'mcp-servers': {
    icon: Plug,
    pitch: msg('Connect an MCP server once, and all your agents can use its tools.'),
    action: msg('Add a server'),
    open: settings('mcpServers'),
    isUsed: ({ mcpServers, seen }) => mcpServers > 0 || seen('settings:mcpServers'),
  },
  plugins: {
    icon: Puzzle,
    pitch: msg('Plugins add skills, commands and tools in one package.'),
    action: msg('See plugins'),
    open: settings('plugins'),
    isUsed: ({ installedPlugins, seen }) => installedPlugins > 0 || seen('settings:plugins'),
  },
  'custom-themes': {
    icon: Palette,
    pitch: msg('Make a theme in your own colours.'),
    action: msg('Choose colours'),
    open: settings('appearance'),
    // Opening the appearance section isn't counted, so the hint remains until a theme exists.
    isUsed: ({ customThemes }) => customThemes > 0,
  },
  'remote-access': {
    icon: Server,
    pitch: msg('Keep an eye on your agents from your phone.'),
    action: msg('Allow remote access'),
    open: settings('remoteAccess'),
    isUsed: ({ remoteAccessEnabled, remoteServers, seen }) =>
      remoteAccessEnabled || remoteServers > 0 || seen('settings:remoteAccess'),
    isRelevant: isOnDesktop,
  },
  'session-import': {
    icon: Download,
    pitch: msg('Continue conversations here that you started in a terminal.'),
    action: msg('Import sessions'),
    open: settings('import'),
    // No count of imported sessions is consulted; a visit to the section is the whole test.
    isUsed: ({ seen }) => seen('settings:import'),
    isRelevant: isOnDesktop,
  },
  workspaces: {
    icon: Columns3Cog,
    pitch: msg('Keep work and play apart, with a workspace for each.'),
    action: msg('Add a workspace'),
    open: settings('workspaces'),
    isUsed: ({ workspaces, seen }) => workspaces > 0 || seen('settings:workspaces'),
  },
  'ai-git': {
    icon: MessageSquareCode,
    pitch: msg('Have an agent write your commit messages from your changes.'),
    action: msg('Review changes'),
    open: () => runRegisteredCommand('git.open'),
    // An entry with a count of 0 doesn't count as use, and missing statistics give false.
    isUsed: ({ stats }) => stats?.aiActions.some(({ count }) => count > 0) ?? false,
  },
  'voice-input': {
    icon: Mic,
    pitch: msg('Say it instead of typing it.'),
    action: msg('Set up dictation'),
    open: settings('audio'),
    isUsed: ({ seen }) => seen('command:composer.start-dictation') || seen('settings:audio'),
  },
}

/** The features to recommend until the user has used them. */
export const DISCOVERY_CATALOG: readonly DiscoveryHint[] = FEATURE_USAGE_KEYS.map((id) => ({
  id,
  ...hints[id],
}))

/**
 * Accepts any string, because names also come from the news feed; an unknown or undefined one
 * gives undefined.
 */
export function findDiscoveryHint(id: string | undefined): DiscoveryHint | undefined {
  return DISCOVERY_CATALOG.find((hint) => hint.id === id)
}
