import * as z from 'zod'
import { count, flag, nonEmpty, text } from '../kit.ts'
import { listUsageProviders } from '../records/usage/usage.ts'

/*
 * The settings that are stored as groups. Except in `NotificationStatusesSchema`, every member has a default,
 * so a stored group may lack any of them.
 */

export const BrowserSettingsSchema = z.object({
  /** Whether agents may run scripts in pages of the embedded browser. */
  allowEval: flag.default(false),
  /** Whether agents may read cookies and storage of pages in the embedded browser. */
  allowDataAccess: flag.default(false),
  linkOpenTarget: z.enum(['internal', 'system']).default('internal'),
  linkPresentationMode: z.enum(['panel', 'overlay']).default('panel'),
})
export type BrowserSettings = z.infer<typeof BrowserSettingsSchema>

export const AudioSettingsSchema = z.object({
  showVoiceInputButton: flag.default(true),
  /** Empty for the system's default microphone. */
  microphoneDeviceId: text.default(''),
  transcriptionLanguage: text.default('en'),
  transcriptionModel: z.preprocess(normalizeTranscriptionModel, z.enum(['tiny', 'base']).default('tiny')),
  /** Whether speech is transcribed by the model in this window or by the host's speech engine. */
  transcriptionBackend: z.enum(['transformers', 'hex']).default('transformers'),
  hexModel: nonEmpty.default('parakeet_v3'),
  useWebGpu: flag.default(true),
})
export type AudioSettings = z.infer<typeof AudioSettingsSchema>

const retiredTranscriptionModels: unknown[] = ['small', 'moonshine-tiny', 'moonshine-base']

export function normalizeTranscriptionModel(value: unknown): unknown {
  return retiredTranscriptionModels.includes(value) ? 'tiny' : value
}

const refreshMinutes = z.int().min(2).max(120)

export const UsageSettingsSchema = z.object({
  autoRefresh: flag.default(true),
  refreshIntervalMinutes: refreshMinutes.default(5),
  providerRefreshIntervals: z.record(text, refreshMinutes).default({}),
  showEstimatedCost: flag.default(false),
  showInSidebar: flag.default(true),
  sidebarHiddenProviders: z.array(text).default([]),
  disabledProviders: z.array(text).default([]),
  providerOrder: z.array(text).default([]),
  collapsedProviders: z.array(text).default([]),
  /**
   * Maps ids of usage providers to the group of limits that the user selected for the ring-shaped usage
   * meter.
   */
  selectedRingGroups: z.record(text, text).default({}),
})
export type UsageSettings = z.infer<typeof UsageSettingsSchema>

const METERED_BY_DEFAULT = ['claude', 'codex']

/**
 * The usage settings of a host that hasn't stored any yet. Only Claude and Codex have a usage meter then.
 * This differs from stored settings without `disabledProviders`, in which all meters are enabled.
 */
export const DEFAULT_USAGE_SETTINGS: UsageSettings = {
  ...UsageSettingsSchema.parse({}),
  disabledProviders: listUsageProviders()
    .map((provider) => provider.id)
    .filter((id) => !METERED_BY_DEFAULT.includes(id)),
}

export const PrivacySettingsSchema = z.object({
  productAnalytics: flag.default(false),
  crashReports: flag.default(false),
  /** Whether crash reports include native dumps. Only has an effect if `crashReports` is set. */
  nativeCrashDumps: flag.default(false),
  consentDecided: flag.default(false),
})
export type PrivacySettings = z.infer<typeof PrivacySettingsSchema>

/** Disables native crash dumps if crash reports are disabled, because a dump is a part of the report. */
export function normalizePrivacy(privacy: PrivacySettings): PrivacySettings {
  return { ...privacy, nativeCrashDumps: privacy.crashReports && privacy.nativeCrashDumps }
}

export const MemorySettingsSchema = z.object({
  enabled: flag.default(false),
  /** Whether the agents may remember new things from their threads. */
  learning: flag.default(true),
  /** Whether hosts that are paired share what their agents remember. */
  syncEnabled: flag.default(false),
  /** The agent that reorganizes what agents remember across threads. With "auto", the host chooses one. */
  dreamProvider: text.default('auto'),
  dreamModel: text.default(''),
  dreamEffort: text.default(''),
  dreamFast: flag.default(false),
})
export type MemorySettings = z.infer<typeof MemorySettingsSchema>

/** The host's limits on concurrent work. */
export const HostResourceAdmissionSchema = z.object({
  maxActiveAgentSessions: count.default(0),
  maxActiveTerminalShells: count.default(0),
  maxActiveGenerationHelpers: count.default(0),
})
export type HostResourceAdmission = z.infer<typeof HostResourceAdmissionSchema>

export const NotificationStatusesSchema = z.object({ done: flag, needsAttention: flag, error: flag })
export type NotificationStatuses = z.infer<typeof NotificationStatusesSchema>
