import * as z from 'zod'
import { flag, lazy, nonEmpty, text } from '../../kit.ts'

/** Whether all agents on the machine can use the skill, or only the threads of this app. */
export const SkillAvailabilitySchema = lazy(() => z.enum(['shared', 'quorvane']))
export type SkillAvailability = z.infer<typeof SkillAvailabilitySchema>

export const SkillScopeSchema = lazy(() => z.enum(['global', 'project']))
export type SkillScope = z.infer<typeof SkillScopeSchema>

/** The syntax with which a prompt tells the agent to use a skill. */
export const SkillInvocationSchema = lazy(() => z.enum(['dollar', 'skill', 'prompt', 'slash']))
export type SkillInvocation = z.infer<typeof SkillInvocationSchema>

/** A skill that a host has found, with the state of its file. */
export const SkillEntrySchema = lazy(() =>
  z.object({
    id: nonEmpty,
    name: text,
    description: text.optional(),
    enabled: flag,
    valid: flag,
    invalidReason: z
      .enum([
        'read-error',
        'missing-file',
        'too-large',
        'missing-frontmatter',
        'invalid-frontmatter',
        'missing-name',
        'invalid-name',
        'name-mismatch',
        'missing-description',
        'description-too-long',
      ])
      .optional(),
    /** Whether the user can enable, disable, edit and delete the skill. */
    mutable: flag,
    origin: z.enum(['managed', 'external', 'built-in', 'plugin']),
    availability: SkillAvailabilitySchema.optional(),
    /** Whether this is a link to a skill's folder instead of a copy. */
    linked: flag,
    importState: z.enum(['already-imported', 'conflict']).optional(),
    /** Whether the skill can be imported. Absent means yes. */
    portable: flag.optional(),
    folderName: text,
    absolutePath: text,
    skillFilePath: text,
    rootPath: text,
    scope: SkillScopeSchema,
    scopeLabel: text,
    providerId: text,
    providerLabel: text,
    providerGroupId: text.optional(),
    providerGroupLabel: text.optional(),
    providerGroupOrder: z.number().optional(),
    pluginId: text.optional(),
    pluginName: text.optional(),
    /** How a prompt invokes this skill. Only set if it differs from the agent's usual syntax. */
    invocation: SkillInvocationSchema.optional(),
  }),
)
export type SkillEntry = z.infer<typeof SkillEntrySchema>

export const SkillScanSchema = lazy(() =>
  z.object({
    /** How a prompt invokes a skill of this agent. Absent if prompts can't do that. */
    invocation: SkillInvocationSchema.optional(),
    skills: z.array(SkillEntrySchema),
    /** The skills that the agent actually uses. Of several skills with the same name, it only gets one. */
    effectiveSkillIds: z.array(text).default([]),
    /** Skill folders that couldn't be read. */
    issues: z.array(z.object({ providerId: text, path: text })).default([]),
    canLinkToGlobal: flag.default(false),
  }),
)
export type SkillScan = z.infer<typeof SkillScanSchema>

export const SkillMarketplaceSchema = lazy(() => z.enum(['skills-sh', 'skills-directory']))
export type SkillMarketplace = z.infer<typeof SkillMarketplaceSchema>

export const MarketplaceSkillSchema = lazy(() =>
  z.object({
    id: nonEmpty,
    marketplace: SkillMarketplaceSchema,
    /** The skill's id, which is also the name of its folder once it is installed. */
    skillId: text,
    name: text,
    description: text.optional(),
    source: text,
    rank: z.number(),
    installs: z.number().optional(),
    stars: z.number().optional(),
    weeklyInstalls: z.number().optional(),
    official: flag,
    securityGrade: text.optional(),
  }),
)
export type MarketplaceSkill = z.infer<typeof MarketplaceSkillSchema>

export const SkillMarketplaceListingSchema = lazy(() =>
  z.object({
    marketplace: SkillMarketplaceSchema,
    total: z.number(),
    skills: z.array(MarketplaceSkillSchema),
  }),
)
export type SkillMarketplaceListing = z.infer<typeof SkillMarketplaceListingSchema>
