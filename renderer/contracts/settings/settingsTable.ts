/*
 * Builds one object that pairs every key of the settings document with the result of a `setting`
 * call, which takes a schema, a default and, for some keys, options such as an anchor. The small
 * schemas and generator definitions come first because several entries share them. Everything is
 * evaluated once, when the module loads: defaults such as `PrivacySettingsSchema.parse({})` run
 * then, so a required member without a default in such a schema would make the import itself
 * throw. The entries hold definitions rather than current values, and `rebaseWrite` looks up an
 * entry's `schema` by key to check a merged value before it keeps it.
 */
import * as z from 'zod'
import { count, flag, nonEmpty, text, textUnits } from '../kit.ts'
import { InstalledAcpAgentSchema } from '../records/agents/acpRegistry.ts'
import { AgentProfileSchema } from '../records/agents/agentProfile.ts'
import { McpServerConfigSchema } from '../records/extensions/mcpServer.ts'
import {
  CrossagentSelectionUsageSchema,
  HookSupportSchema,
  ModelPickSchema,
  ModelPreferenceSchema,
  RoutingOverrideSchema,
  SelectionUsageSchema,
} from '../records/agents/modelPicks.ts'
import { WorkspaceSchema } from '../records/projects/project.ts'
import { CrewSchema, PresentationModeSchema, ThreadConfigSchema } from '../records/threads/threadConfig.ts'
import { THREAD_DOCK_IDS } from './threadDocksOrder.ts'
import { PreventSleepConditionSchema } from './preventSleepConditions.ts'
import { DisabledBuiltInMcpServersSchema, DisabledBuiltInMcpToolsSchema } from './builtInMcpSwitches.ts'
import { MAX_CREWS_PER_HOST } from './crewList.ts'
import { CustomThemeSchema, MAX_CUSTOM_THEMES, sanitizeCustomThemes } from './customTheme.ts'
import { generatorSelection, generatorSettings } from './generatorSettings.ts'
import { InstalledPluginSchema } from './installedPlugins.ts'
import { GIT_TEXT_LANGUAGES, LOCALE_CHOICES } from './locales.ts'
import { AgentSettingsSchema, MachineScopeModesSchema, MachineSettingsSchema } from './machineSettings.ts'
import { DEFAULT_SEARCH_EXCLUDE } from './searchConfig.ts'
import { setting } from './setting.ts'
import {
  AudioSettingsSchema,
  BrowserSettingsSchema,
  DEFAULT_USAGE_SETTINGS,
  HostResourceAdmissionSchema,
  MemorySettingsSchema,
  NotificationStatusesSchema,
  PrivacySettingsSchema,
  UsageSettingsSchema,
} from './settingsGroups.ts'
import { DEFAULT_SIDEBAR_SHORTCUTS, SidebarShortcutIdSchema } from './sidebarShortcuts.ts'

/**
 * A plain list of ids. The schema keeps the order, which `providerOrder` depends on, and it
 * neither removes duplicates nor checks that an id still refers to something, so readers have to
 * cope with both. The settings that use it directly aren't among the lists that can be edited by
 * item, so a settings mutation can only replace such a list as a whole. For `settingsWrite` an
 * array counts as an object, so the previous list is sent along and the host can merge both.
 */
const idList = z.array(text)
/**
 * One id list for each key, as in `{ a: ['x'], b: [] }`. A key that is absent and a key with an
 * empty list are both valid, so code that looks up a kind must expect undefined. Both settings
 * with this schema, `hiddenModels` and `crossagentHiddenModels`, can be edited by entry: a
 * mutation can replace the list of one kind and leave the others alone, but it can't address a
 * single id within that list.
 */
const idListsByKind = z.record(text, idList)
/**
 * A flag for each key, with three cases to tell apart: true, false and absent. For example,
 * `enabledMcpServers` starts as `{ crossagents: true }`, so looking up another server gives
 * undefined, not false. Storing false therefore says more than leaving the key out. Of the
 * settings that use this schema, `searchExclude` can't be edited by entry in a mutation, whereas
 * `enabledMcpServers` and `dismissedHookInstallProposals` can.
 */
const flagMap = z.record(text, flag)
/**
 * Both ends are allowed, so 8 and 20 pass, while 7, 21 and 12.5 are refused instead of being
 * clamped or rounded. A control that lets the user pick a size has to keep to this range itself.
 * The defaults in the table, 12 and 13, must stay within it too, and narrowing it would make sizes
 * invalid that are already stored. Since a size is a number and not a group, `settingsWrite` sends
 * no previous value for it, and `rebaseWrite` keeps the client's size as it is.
 */
const fontSize = z.int().min(8).max(20)
/**
 * The default is applied last and only replaces undefined, so a missing member becomes null: `{
 * light: 40 }` is parsed as `{ light: 40, dark: null }`. Null and 0 are different values, because
 * 0 is a tint within the range and null leaves the choice to the platform. Code that reads a tint
 * must therefore compare with null and not just test whether the value is truthy. Numbers outside
 * 0 to 100 and fractions are refused.
 */
const glassTint = z.int().min(0).max(100).nullable().default(null)
/**
 * The limit applies to each list on its own. `crews` is one such list, and `wslCrews` has one for
 * each of its keys, so all lists together may hold more than the limit. A list that is too long is
 * refused as a whole, not shortened. This matters when changes are merged: if two writers each add
 * a crew to a list with one free place, a merge that keeps both is one too long, fails this check
 * in `rebaseWrite`, and the client's own list is stored instead.
 */
const crewList = z.array(CrewSchema).max(MAX_CREWS_PER_HOST)

/**
 * One call yields four definitions: provider, model, effort and fast. The table lists them under
 * separate keys, such as `commitGenProvider` and `commitGenModel`, so the document stays flat and
 * each of them can change without the others. A definition that is added to the generator settings
 * doesn't show up in the document until the table gets a key for it. `commitGenSelection` isn't
 * part of this result, because all selections share the single definition `generatorSelection`.
 */
const commitGen = generatorSettings('ai.commitMessageGeneration')
/**
 * Needs a call of its own because the argument differs from that of the commit messages, although
 * the table uses the result in the same way. The judge of experiments has no such call: its four
 * settings are written out in the table with empty defaults, since it has no value "auto" to start
 * from.
 */
const titleGen = generatorSettings('ai.titleGeneration')
/**
 * Covers only the four settings that the generators have in common. The conflict resolver also has
 * a presentation mode, which the table defines separately with the default `gui` and shares with
 * the desktop. Its WSL counterpart repeats that definition, so a change to one of the two usually
 * has to be made to the other as well.
 */
const conflictResolver = generatorSettings('ai.conflictResolver')
/**
 * Called without an argument, and its result is used for three groups: commit messages, titles and
 * the conflict resolver in WSL. Twelve keys of the table thus refer to just four definitions. This
 * works because a definition holds no current value: the document stores `wslCommitGenModel` and
 * `wslTitleGenModel` under their own keys, and changing one leaves the other as it is. A schema,
 * default or option that is changed here applies to all three groups, so a group that has to
 * differ needs its own call.
 */
const wslGenerator = generatorSettings()

/**
 * All keys of a host's settings document, each with its schema and default. The schema and the defaults of
 * the document, and the part of it that other machines see, are derived from this table.
 */
export const SETTINGS = {
  themeMode: setting(z.enum(['system', 'light', 'dark']), 'dark', { anchor: 'appearance.mode' }),
  /** A built-in preset or the id of a custom theme. */
  themePreset: setting(text, 'default'),
  customThemes: setting(
    z.preprocess(sanitizeCustomThemes, z.array(CustomThemeSchema).max(MAX_CUSTOM_THEMES)),
    [],
  ),
  locale: setting(z.enum(LOCALE_CHOICES), 'system', { anchor: 'general.language' }),
  gitTextLanguage: setting(z.enum(GIT_TEXT_LANGUAGES), 'en', { anchor: 'general.commitPrLanguage' }),
  guiChatFontSize: setting(fontSize, 13, { anchor: 'appearance.guiChatFontSize' }),
  sidebarTranslucency: setting(flag, true, { anchor: 'appearance.translucentSidebar' }),
  /** The tint of the sidebar. Null selects the platform's default tint. */
  sidebarGlassTint: setting(
    z.object({ light: glassTint, dark: glassTint }),
    { light: null, dark: null },
    { anchor: 'appearance.sidebarFrosting' },
  ),

  // The agents for small tasks, such as writing commit messages.
  commitGenProvider: commitGen.provider,
  commitGenModel: commitGen.model,
  commitGenEffort: commitGen.effort,
  commitGenFast: commitGen.fast,
  titleGenProvider: titleGen.provider,
  titleGenModel: titleGen.model,
  titleGenEffort: titleGen.effort,
  titleGenFast: titleGen.fast,
  conflictResolverProvider: conflictResolver.provider,
  conflictResolverModel: conflictResolver.model,
  conflictResolverEffort: conflictResolver.effort,
  conflictResolverFast: conflictResolver.fast,
  conflictResolverPresentationMode: setting(PresentationModeSchema, 'gui', { desktop: 'shared' }),
  /**
   * The agent that compares the candidates of an experiment. Empty until the user has chosen one. This setting
   * has no value "auto".
   */
  experimentJudgeProvider: setting(text, ''),
  experimentJudgeModel: setting(text, ''),
  experimentJudgeEffort: setting(text, ''),
  experimentJudgeFast: setting(flag, false),
  wslCommitGenProvider: wslGenerator.provider,
  wslCommitGenModel: wslGenerator.model,
  wslCommitGenEffort: wslGenerator.effort,
  wslCommitGenFast: wslGenerator.fast,
  wslTitleGenProvider: wslGenerator.provider,
  wslTitleGenModel: wslGenerator.model,
  wslTitleGenEffort: wslGenerator.effort,
  wslTitleGenFast: wslGenerator.fast,
  wslConflictResolverProvider: wslGenerator.provider,
  wslConflictResolverModel: wslGenerator.model,
  wslConflictResolverEffort: wslGenerator.effort,
  wslConflictResolverFast: wslGenerator.fast,
  wslConflictResolverPresentationMode: setting(PresentationModeSchema, 'gui', { desktop: 'shared' }),
  commitGenSelection: generatorSelection,
  titleGenSelection: generatorSelection,
  conflictResolverSelection: generatorSelection,
  experimentJudgeSelection: generatorSelection,
  wslCommitGenSelection: generatorSelection,
  wslTitleGenSelection: generatorSelection,
  wslConflictResolverSelection: generatorSelection,

  agentSettings: setting(z.record(text, AgentSettingsSchema), {}, { desktop: 'shared' }),
  machineScopeModes: setting(MachineScopeModesSchema, MachineScopeModesSchema.parse({})),
  machineSettings: setting(MachineSettingsSchema, {}),
  hiddenModels: setting(idListsByKind, {}, { desktop: 'shared' }),
  disabledAgents: setting(idList, [], { desktop: 'shared' }),
  /** The user's order of agents. Kinds that aren't listed follow in the built-in order. */
  providerOrder: setting(idList, [], { desktop: 'shared' }),
  /**
   * The address of the list from which the user can install agents. If the address is empty, no agents are
   * offered.
   */
  acpRegistryUrl: setting(text, 'https://cdn.agentclientprotocol.com/registry/v1/latest/registry.json'),
  acpRegistryInstalledAgents: setting(z.record(text, InstalledAcpAgentSchema), {}),
  acpRegistryAutoInstallOptOuts: setting(idList, []),
  agentInstances: setting(z.record(text, AgentProfileSchema), {}),
  /**
   * The last configuration of each agent kind, stored when the user selects another agent for a new thread.
   * `projectId` is the project of that thread: full access only counts there.
   */
  providerConfigs: setting(z.record(text, ThreadConfigSchema.extend({ projectId: text.optional() })), {}),
  providerModelPreferences: setting(z.record(text, z.record(text, ModelPreferenceSchema)), {}),
  lastPresentationModeByAgent: setting(z.record(text, PresentationModeSchema), {}),
  favoriteModels: setting(z.array(ModelPickSchema), []),
  recentModels: setting(z.array(ModelPickSchema), []),
  agentSelectionUsage: setting(z.array(SelectionUsageSchema), []),
  crossagentSelectionUsage: setting(z.array(CrossagentSelectionUsageSchema), []),
  crossagentRoutingOverrides: setting(z.array(RoutingOverrideSchema).max(100), []),
  crossagentPausedProviders: setting(idList, [], { desktop: 'optional' }),
  crossagentHiddenModels: setting(idListsByKind, {}, { desktop: 'optional' }),
  crossagentRoutingGuide: setting(text, ''),
  disableCliHookPlugin: setting(flag, false, { anchor: 'dev.disableCliHookPlugin' }),
  dismissedHookInstallProposals: setting(flagMap, {}),
  agentHookSupport: setting(z.record(text, HookSupportSchema), {}),
  crews: setting(crewList, [], { desktop: 'optional' }),
  wslCrews: setting(z.record(nonEmpty, crewList), {}, { desktop: 'optional' }),

  /** What happens to a prompt that the user sends while the agent is working. */
  followUpBehavior: setting(z.enum(['steer', 'queue']), 'steer', {
    anchor: 'threads.followUpBehavior',
    desktop: 'shared',
  }),
  threadRemoveAction: setting(z.enum(['archive', 'delete']), 'archive', {
    anchor: 'threads.defaultThreadRemoval',
  }),
  autoMarkDoneOnPrMerge: setting(flag, true, { anchor: 'threads.markDoneOnPrMerge' }),
  /** 0 means that idle threads are never unloaded. */
  staleThreadUnloadMinutes: setting(count, 60, { anchor: 'threads.unloadIdleThreadsAfter' }),
  /** 0 means that done threads are never archived automatically. */
  autoArchiveDoneAfterDays: setting(count, 3, {
    anchor: 'threads.autoArchiveDoneAfter',
    desktop: 'optional',
  }),
  newThreadMode: setting(z.enum(['page', 'panel']), 'page', { anchor: 'general.defaultNewThread' }),
  homeScopeEnabled: setting(flag, true, { anchor: 'general.homeScope' }),
  threadDocksPlacement: setting(z.enum(['composer', 'right']), 'right'),
  threadDocksOrder: setting(z.array(z.enum(THREAD_DOCK_IDS)), [...THREAD_DOCK_IDS]),
  collapseTerminalComposer: setting(flag, true, { anchor: 'terminal.collapseTerminalComposer' }),
  cliPickerTarget: setting(z.enum(['ask', 'terminal', 'composer']), 'ask', {
    anchor: 'terminal.cliPickerTarget',
  }),
  terminalPosition: setting(z.enum(['right', 'bottom']), 'bottom', { anchor: 'terminal.terminalPosition' }),
  autoShowTerminalPanel: setting(flag, true, { anchor: 'terminal.autoShowTerminalPanel' }),
  scrollSpeed: setting(z.int().min(1).max(10), 2, { anchor: 'terminal.scrollSpeed' }),
  /** Empty for the built-in font. */
  terminalFontFamily: setting(
    textUnits(0, 256).refine(
      (font) => !/[\u0000-\u001f\u007f]/.test(font),
      'must hold no control characters',
    ),
    '',
    { anchor: 'terminal.terminalFontFamily' },
  ),
  agentTerminalFontSize: setting(fontSize, 12, { anchor: 'terminal.agentTerminalFontSize' }),
  terminalPanelFontSize: setting(fontSize, 12, { anchor: 'terminal.terminalPanelFontSize' }),
  windowsShellPath: setting(text, 'auto', { anchor: 'terminal.windowsShell' }),
  /**
   * The shell in which a host on Windows runs commands without a terminal, such as the setup script of a
   * worktree.
   */
  windowsInternalShellPath: setting(text, 'auto', { anchor: 'terminal.windowsInternalShell' }),
  windowsShellArguments: setting(textUnits(0, 8192), '', { anchor: 'terminal.windowsShellArguments' }),
  editorLspEnabled: setting(flag, false, { anchor: 'general.editorLsp' }),

  launchAtStartup: setting(flag, true, { anchor: 'general.launchAtStartup' }),
  startMinimized: setting(flag, true, { anchor: 'general.startMinimized' }),
  closeToTray: setting(flag, true, { anchor: 'general.closeToTray' }),
  preventSleepWhen: setting(z.array(PreventSleepConditionSchema), ['working', 'remote-access'], {
    anchor: 'general.preventSleep',
  }),
  preventScreenLockWhen: setting(z.array(PreventSleepConditionSchema), [], {
    anchor: 'general.preventScreenLock',
  }),
  computerUseLockedUse: setting(flag, false),
  computerUseLockedUseDimDisplay: setting(flag, false),
  remoteAccessEnabled: setting(flag, false),
  remoteAccessLanEnabled: setting(flag, false),
  remoteAccessTailscaleHttps: setting(flag, false),
  remoteAccessAdvertisedUrl: setting(text, ''),
  /** Where the host stores keys and tokens. Only the host itself can determine this. */
  hostSecretsPlace: setting(z.enum(['unknown', 'file', 'key-store']), 'unknown', { desktop: 'readOnly' }),
  remotePushEnabled: setting(flag, true),
  remotePushRedactContent: setting(flag, false),

  sidebarShortcutOrder: setting(z.array(SidebarShortcutIdSchema), [...DEFAULT_SIDEBAR_SHORTCUTS], {
    anchor: 'general.sidebarShortcuts',
  }),
  sidebarHiddenShortcuts: setting(z.array(SidebarShortcutIdSchema), ['githubActions'], {
    anchor: 'general.sidebarShortcuts',
  }),
  newsLineEnabled: setting(flag, true, { anchor: 'general.newsLine', desktop: 'readOnly' }),
  newsLineActivity: setting(flag, true, { anchor: 'general.newsLineActivity', desktop: 'readOnly' }),
  dismissedPromotions: setting(z.array(textUnits(1, 64)).max(32), []),
  workspaces: setting(z.array(WorkspaceSchema), []),
  /** The folder in which the user last added a project, by environment: "native" or a WSL distribution. */
  lastUsedProjectDirs: setting(z.record(text, text), {}),

  worktreeStorageMode: setting(z.enum(['global', 'project-relative']), 'global', {
    anchor: 'worktrees.storageLocation',
    desktop: 'shared',
  }),
  worktreeBasePath: setting(text, '', { anchor: 'worktrees.baseFolder', desktop: 'shared' }),
  wslWorktreeBasePath: setting(text, '', { anchor: 'worktrees.wslBaseFolder', desktop: 'shared' }),
  gitReviewMode: setting(z.enum(['panel', 'page']), 'panel', { anchor: 'git.gitReviewMode' }),
  commitDefaultAction: setting(z.enum(['commit', 'commit-push', 'commit-push-pr']), 'commit-push'),
  prCreateMode: setting(z.enum(['dialog', 'auto']), 'auto', {
    anchor: 'git.defaultCreatePrAction',
    desktop: 'optional',
  }),
  prAutomationDefault: setting(z.enum(['off', 'fix', 'merge']), 'off', {
    anchor: 'git.defaultPrAutomation',
    desktop: 'shared',
  }),
  prMergeMethod: setting(z.enum(['merge', 'squash', 'rebase']), 'squash', {
    anchor: 'git.mergeMethod',
    desktop: 'shared',
  }),

  searchUseIgnoreFiles: setting(flag, true, { desktop: 'optional' }),
  searchExclude: setting(flagMap, DEFAULT_SEARCH_EXCLUDE, { desktop: 'optional' }),
  notificationsEnabled: setting(flag, true, { anchor: 'notifications.enableNotifications' }),
  notificationSound: setting(flag, true, { anchor: 'notifications.playNotificationSound' }),
  notificationFilter: setting(z.enum(['unfocused', 'all']), 'all'),
  notificationStatuses: setting(NotificationStatusesSchema, {
    done: true,
    needsAttention: true,
    error: true,
  }),
  notifyL2Cli: setting(flag, true, { anchor: 'notifications.notifyL2Cli' }),
  /** Built-in servers that are enabled in new threads. */
  enabledMcpServers: setting(flagMap, { crossagents: true }, { desktop: 'shared' }),
  mcpServers: setting(z.array(McpServerConfigSchema), []),
  disabledBuiltInMcpServers: setting(DisabledBuiltInMcpServersSchema, {}, { desktop: 'shared' }),
  disabledBuiltInMcpTools: setting(DisabledBuiltInMcpToolsSchema, {}),
  installedPlugins: setting(z.record(text, InstalledPluginSchema), {}, { desktop: 'optional' }),

  browser: setting(BrowserSettingsSchema, BrowserSettingsSchema.parse({}), {
    memberAnchors: {
      allowEval: 'browser.allowEval',
      allowDataAccess: 'browser.allowDataAccess',
      linkOpenTarget: 'browser.linkOpenTarget',
      linkPresentationMode: 'browser.linkPresentationMode',
    },
  }),
  audio: setting(AudioSettingsSchema, AudioSettingsSchema.parse({}), {
    memberAnchors: {
      showVoiceInputButton: 'audio.showVoiceInputButton',
      microphoneDeviceId: 'audio.microphoneDevice',
      transcriptionLanguage: 'audio.voiceInputLanguage',
      transcriptionModel: 'audio.voiceInputModel',
      transcriptionBackend: 'audio.transcriptionBackend',
      hexModel: 'audio.hexModel',
      useWebGpu: 'audio.useWebGpu',
    },
  }),
  usage: setting(UsageSettingsSchema, DEFAULT_USAGE_SETTINGS, {
    memberAnchors: {
      refreshIntervalMinutes: 'usage.autoRefreshMinutes',
      showEstimatedCost: 'usage.showEstimatedCost',
      showInSidebar: 'usage.showInSidebar',
      sidebarHiddenProviders: 'usage.sidebarVisibility',
    },
    desktop: 'optional',
  }),
  privacy: setting(PrivacySettingsSchema, PrivacySettingsSchema.parse({}), {
    memberAnchors: {
      productAnalytics: 'privacy.productAnalytics',
      crashReports: 'privacy.crashReports',
      nativeCrashDumps: 'privacy.nativeCrashDumps',
    },
  }),
  hostResourceAdmission: setting(HostResourceAdmissionSchema, HostResourceAdmissionSchema.parse({}), {
    memberAnchors: {
      maxActiveAgentSessions: 'threads.maxActiveAgentSessions',
      maxActiveTerminalShells: 'threads.maxActiveTerminalShells',
      maxActiveGenerationHelpers: 'threads.maxActiveGenerationHelpers',
    },
  }),
  memory: setting(MemorySettingsSchema, MemorySettingsSchema.parse({}), { desktop: 'optional' }),
}
