import * as z from 'zod'
import { lazy, nonEmpty, text, textUnits } from '../../kit.ts'

/*
 * The configuration of a profile of the Devin agent. Older versions of the app read format 1 and would
 * silently drop `cloudDefaults`, so choices for the cloud need format 2. Unknown members are kept, because a
 * newer version wrote them.
 */

const common = () => ({
  auth: z.discriminatedUnion('kind', [
    /** The profile uses the machine's own sign-in. */
    z.object({ kind: z.literal('native-default') }),
    /** The profile has a separate sign-in. */
    z.object({ kind: z.literal('isolated-owner') }),
    /** The profile uses the sign-in of another profile. */
    z.object({ kind: z.literal('owner-reference'), ownerId: nonEmpty }),
  ]),
  configPath: text.optional(),
  orgId: text.optional(),
  runtimeTarget: text.optional(),
  agentType: text.optional(),
})

const hasNoLocalTypeInCloud = (config: {
  runtimeTarget?: string | undefined
  agentType?: string | undefined
}) => config.runtimeTarget !== 'cloud' || config.agentType === undefined
const agentTypeIssue = { path: ['agentType'], error: 'cannot be chosen for a cloud runtime' }

const FormatOneSchema = lazy(() =>
  z.looseObject({ format: z.literal(1), ...common() }).refine(hasNoLocalTypeInCloud, agentTypeIssue),
)
const FormatTwoSchema = lazy(() =>
  z
    .looseObject({
      format: z.literal(2).default(2),
      ...common(),
      cloudDefaults: z
        .looseObject({
          repositories: z.array(textUnits(1, 512)).max(100).optional(),
          /** The persona that the agent takes on. If empty, it uses its own. */
          persona: textUnits(0, 512).optional(),
          platform: text.optional(),
        })
        .optional(),
    })
    .refine(hasNoLocalTypeInCloud, agentTypeIssue),
)
export type DevinProfileConfig = z.infer<typeof FormatOneSchema> | z.infer<typeof FormatTwoSchema>

export type DevinProfileConfigReadResult =
  | { status: 'ok'; config: DevinProfileConfig }
  | { status: 'invalid'; reason: string }
  | { status: 'unsupported-format'; formatVersion: unknown; reason: string }

/** Use this for every stored configuration. It never throws, so callers can keep unreadable records. */
export function readDevinProfileConfig(stored: unknown): DevinProfileConfigReadResult {
  const record = typeof stored === 'object' && stored !== null ? stored : {}
  const formatVersion = 'format' in record ? record.format : undefined
  if (formatVersion !== undefined && formatVersion !== 1 && formatVersion !== 2) {
    const version = typeof formatVersion === 'string' ? formatVersion : JSON.stringify(formatVersion)
    return {
      status: 'unsupported-format',
      formatVersion,
      reason: `Unknown Devin profile config format ${version}; the stored settings are preserved but this profile stays disabled until Quorvane learns that format.`,
    }
  }
  if (formatVersion === 1 && 'cloudDefaults' in record) {
    return {
      status: 'invalid',
      reason:
        'cloudDefaults requires Devin profile config format 2. This record is explicitly marked format 1, which older Quorvane builds read while silently ignoring cloudDefaults — carrying the choices under format 1 is refused instead. Saving the profile from this Quorvane rewrites it as format 2, which applies them.',
    }
  }
  const schema = formatVersion === 1 ? FormatOneSchema : FormatTwoSchema
  const result = schema.safeParse(stored ?? {})
  if (result.success) return { status: 'ok', config: result.data }
  const issue = result.error.issues[0]
  return {
    status: 'invalid',
    reason: issue
      ? `Invalid Devin profile config at "${issue.path.join('.')}": ${issue.message}`
      : 'Invalid Devin profile config.',
  }
}

/**
 * Whether other profiles can share this profile's sign-in. They can only share a sign-in that was made
 * separately for this profile.
 */
export function isDevinLoginOwner(profile: { config?: unknown }): boolean {
  const result = readDevinProfileConfig(profile.config)
  return result.status === 'ok' && result.config.auth.kind === 'isolated-owner'
}
