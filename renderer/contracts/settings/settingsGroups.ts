import * as z from 'zod'
import { count, flag, nonEmpty, text } from '../kit.ts'
import { listUsageProviders } from '../records/usage/usage.ts'

/*
 * The settings that come in groups. Every member has a default, so a stored group may lack any of them; `{}` read
 * with the schema gives the default group.
 */

export const BrowserSettingsSchema = z.object({
  /** Whether agents may run scripts in pages of the embedded browser. */
  allowEval: flag.default(false),
  /** Whether agents may read cookies and storage of those pages. */
  allowDataAccess: flag.default(false),
  linkOpenTarget: z.enum(['internal', 'system']).default('internal'),
  linkPresentationMode: z.enum(['panel', 'overlay']).default('panel'),
})
export type BrowserSettings = z.infer<typeof BrowserSettingsSchema>

export const AudioSettingsSchema = z.object({
  showVoiceInputButton: flag.default(true),
  /** Empty: the system's default microphone. */
  microphoneDeviceId: text.default(''),
  transcriptionLanguage: text.default('en'),
  transcriptionModel: z.preprocess(normalizeTranscriptionModel, z.enum(['tiny', 'base']).default('tiny')),
  /** The model in this window, or the host's speech engine. */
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
  /** Provider id to the key of the ring group chosen for its usage ring. */
  selectedRingGroups: z.record(text, text).default({}),
})
export type UsageSettings = z.infer<typeof UsageSettingsSchema>

const METERED_BY_DEFAULT = ['claude', 'codex']

/** A host without stored settings meters two providers only; a stored group that names none has all of them on. */
export const DEFAULT_USAGE_SETTINGS: UsageSettings = {
  ...UsageSettingsSchema.parse({}),
  disabledProviders: listUsageProviders()
    .map((provider) => provider.id)
    .filter((id) => !METERED_BY_DEFAULT.includes(id)),
}

export const PrivacySettingsSchema = z.object({
  productAnalytics: flag.default(false),
  crashReports: flag.default(false),
  /** Only with `crashReports`. */
  nativeCrashDumps: flag.default(false),
  consentDecided: flag.default(false),
})
export type PrivacySettings = z.infer<typeof PrivacySettingsSchema>

/** A native dump is part of a crash report. */
export function normalizePrivacy(privacy: PrivacySettings): PrivacySettings {
  return { ...privacy, nativeCrashDumps: privacy.crashReports && privacy.nativeCrashDumps }
}

export const MemorySettingsSchema = z.object({
  enabled: flag.default(false),
  /** Whether threads may add to memory. */
  learning: flag.default(true),
  /** Whether memory is shared with paired hosts. */
  syncEnabled: flag.default(true),
  /** Who tidies memory up: "auto" lets the host choose. */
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
