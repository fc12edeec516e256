/*
 * Defines the messages with which writers edit the settings document. A snapshot gives a writer
 * the settings and their revisions, a mutation sends back 1 to 256 edits with the revisions that
 * the writer expects, and the outcome reports whether they were committed, conflicted or were
 * turned away because of load. Requests and outcomes name parts of the document with the same
 * subject schema. Only the form of the messages is checked here: comparing revisions and applying
 * edits is up to the code that uses them.
 */
import * as z from 'zod'
import { count, lazy, nonEmpty, text } from '../kit.ts'
import { SHARED_SETTINGS_KEYS, SharedSettingsSchema } from './sharedSettings.ts'

/*
 * Lets several writers edit parts of one settings document, called subjects. Each edit names the revision
 * that its writer saw, so that it can't undo a change that another writer has just made.
 */

/** Settings whose entries can be edited separately. */
export const SETTINGS_ENTRY_FIELDS = [
  'machineSettings',
  'hiddenModels',
  'acpRegistryInstalledAgents',
  'agentInstances',
  'providerConfigs',
  'providerModelPreferences',
  'lastPresentationModeByAgent',
  'crossagentHiddenModels',
  'dismissedHookInstallProposals',
  'agentHookSupport',
  'enabledMcpServers',
  'disabledBuiltInMcpServers',
  'disabledBuiltInMcpTools',
  'installedPlugins',
  'browser',
  'audio',
  'usage',
  'machineScopeModes',
  'sidebarGlassTint',
] as const

/** Lists whose items have keys and can be edited separately. */
export const SETTINGS_LIST_ENTRY_FIELDS = [
  'mcpServers',
  'workspaces',
  'crossagentRoutingOverrides',
  'crossagentSelectionUsage',
] as const

/** Identifies a version of one part of the settings: a hash of its value, or `missing`. */
export const SettingsRevisionSchema = lazy(() => z.string().regex(/^(?:missing|s1:[0-9a-f]{64})$/))
export type SettingsRevision = z.infer<typeof SettingsRevisionSchema>

/**
 * These names have a special meaning on plain objects. Assigning to `__proto__`, for instance,
 * would replace the object's prototype instead of adding an entry.
 */
const reservedKeys = new Set(['__proto__', 'prototype', 'constructor'])
const entryKey = lazy(() => nonEmpty.refine((key) => !reservedKeys.has(key), 'Reserved settings entry key'))

/**
 * The kinds differ in depth: `field` is a whole setting, `entry` and `list-entry` are one item in
 * it, and `agent-setting` is one key of one agent.
 */
export const SettingsSubjectSchema = lazy(() =>
  z.discriminatedUnion('kind', [
    z.strictObject({ kind: z.literal('field'), field: z.enum(SHARED_SETTINGS_KEYS) }),
    z.strictObject({ kind: z.literal('entry'), field: z.enum(SETTINGS_ENTRY_FIELDS), key: entryKey }),
    z.strictObject({ kind: z.literal('agent-setting'), agentKind: entryKey, key: entryKey }),
    z.strictObject({
      kind: z.literal('list-entry'),
      field: z.enum(SETTINGS_LIST_ENTRY_FIELDS),
      key: entryKey,
    }),
  ]),
)
export type SettingsSubject = z.infer<typeof SettingsSubjectSchema>

export const SettingsMutationSchema = lazy(() => {
  // Both operations need the expected revision, even a deletion. To add an entry that doesn't
  // exist yet, a writer expects `missing`.
  const edit = { subject: SettingsSubjectSchema, expectedRevision: SettingsRevisionSchema }
  return z.strictObject({
    version: z.literal(1),
    authorityId: z.uuid(),
    edits: z
      .array(
        z.discriminatedUnion('operation', [
          z.strictObject({ ...edit, operation: z.literal('set'), value: z.json() }),
          z.strictObject({ ...edit, operation: z.literal('delete') }),
        ]),
      )
      .min(1)
      .max(256),
  })
})
export type SettingsMutation = z.infer<typeof SettingsMutationSchema>

const authority = () => ({ authorityId: z.uuid(), sequence: count })
const revisions = () => z.record(text, SettingsRevisionSchema)

export const SettingsMutationOutcomeSchema = lazy(() => {
  // `value` is absent if the subject has none, for example after a deletion. Null is a value of
  // its own.
  const change = z.strictObject({
    subject: SettingsSubjectSchema,
    revision: SettingsRevisionSchema,
    value: z.json().optional(),
  })
  // A conflict includes the current values, so that the writer can redo its edits on top of them.
  // An overloaded outcome has neither values nor revisions.
  return z.discriminatedUnion('status', [
    z.strictObject({
      status: z.literal('committed'),
      ...authority(),
      changes: z.array(change),
      revisions: revisions(),
    }),
    z.strictObject({
      status: z.literal('conflict'),
      ...authority(),
      reason: z.enum(['authority-changed', 'revision-changed']),
      current: z.array(change),
      revisions: revisions(),
    }),
    z.strictObject({
      status: z.literal('overloaded'),
      ...authority(),
      reason: z.enum(['request-too-large', 'queue-full']),
    }),
  ])
})
export type SettingsMutationOutcome = z.infer<typeof SettingsMutationOutcomeSchema>

/**
 * Unlike the other messages, a snapshot may have unknown members, which are dropped instead of
 * refused.
 */
export const SettingsSnapshotSchema = lazy(() =>
  z.object({ ...authority(), settings: SharedSettingsSchema, revisions: revisions() }),
)
export type SettingsSnapshot = z.infer<typeof SettingsSnapshotSchema>
