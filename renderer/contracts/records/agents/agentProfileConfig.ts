import * as z from 'zod'
import { lazy, nonEmpty, text } from '../../kit.ts'

/*
 * The configurations that profiles of specific agents store. Each parser throws if it can't read a record.
 * Callers then show the profile as unreadable and leave the record unchanged.
 */

/**
 * A server on the user's own machine that runs the model. If `model` is only an alias with a larger context,
 * `baseModel` is the actual model.
 */
const localRoute = () => ({
  endpoint: nonEmpty,
  model: nonEmpty,
  baseModel: nonEmpty.optional(),
  contextLength: z.int().positive().optional(),
})
const LocalModelRouteSchema = lazy(() => z.looseObject(localRoute()))
export type LocalModelRoute = z.infer<typeof LocalModelRouteSchema>

const tiers = lazy(() => z.array(nonEmpty))

const ClaudeProfileConfigSchema = lazy(() =>
  z.looseObject({
    /** The folder with the agent's own settings and sign-in for this profile. */
    configDir: nonEmpty,
    models: z.array(z.looseObject({ id: nonEmpty, label: text.optional() })).optional(),
    efforts: tiers.optional(),
    defaultEffort: nonEmpty.optional(),
    modelEfforts: z.record(nonEmpty, tiers).optional(),
    local: LocalModelRouteSchema.optional(),
  }),
)
export type ClaudeProfileConfig = z.infer<typeof ClaudeProfileConfigSchema>

export function parseClaudeProfileConfig(config: unknown): ClaudeProfileConfig {
  return ClaudeProfileConfigSchema.parse(config)
}

/**
 * A Codex profile needs a separate home folder, a local model, or both. Otherwise it would use the normal
 * agent's settings and sign-in.
 */
const CodexProfileConfigSchema = lazy(() =>
  z
    .looseObject({ homeDir: nonEmpty.optional(), local: LocalModelRouteSchema.optional() })
    .refine(({ homeDir, local }) => homeDir !== undefined || local !== undefined, 'needs a home folder'),
)
export type CodexProfileConfig = z.infer<typeof CodexProfileConfigSchema>

export function parseCodexProfileConfig(config: unknown): CodexProfileConfig {
  return CodexProfileConfigSchema.parse(config)
}

const GeminiProfileConfigSchema = lazy(() => z.looseObject({ homeDir: nonEmpty }))
export type GeminiProfileConfig = z.infer<typeof GeminiProfileConfigSchema>

export function parseGeminiProfileConfig(config: unknown): GeminiProfileConfig {
  return GeminiProfileConfigSchema.parse(config)
}

const OpencodeProfileConfigSchema = lazy(() =>
  z.discriminatedUnion('connection', [
    /** The profile uses the models for which the agent itself is signed in. */
    z.looseObject({ connection: z.literal('agent') }),
    z.looseObject({ connection: z.literal('local'), ...localRoute() }),
  ]),
)
export type OpencodeProfileConfig = z.infer<typeof OpencodeProfileConfigSchema>

export function parseOpencodeProfileConfig(config: unknown): OpencodeProfileConfig {
  return OpencodeProfileConfigSchema.parse(config)
}

/**
 * The settings that are shown in the label of a profile. They are read separately, so that the label still
 * works if the rest of the record is invalid.
 */
export type ProfileSettings = { homeDir?: string }

export function readCodexProfileSettings(config: unknown): ProfileSettings {
  return readHomeDir(config)
}

export function readGeminiProfileSettings(config: unknown): ProfileSettings {
  return readHomeDir(config)
}

function readHomeDir(config: unknown): ProfileSettings {
  const stored = typeof config === 'object' && config !== null && 'homeDir' in config ? config.homeDir : ''
  return typeof stored === 'string' && stored.trim() ? { homeDir: stored } : {}
}
