/*
 * Turns a stored Devin configuration into form fields, checks the cloud fields and builds the
 * configuration to store from the form. Reading falls back to defaults on bad values, while
 * building starts from the stored record, so that unknown fields beside the form's own survive an
 * edit. The modes of the form carry the difference between an absent setting and an empty one:
 * absent is left out of the result, empty is written as `''` or `[]`.
 */
import { isRecord } from '../../../../contracts/helpers/isRecord.ts'
import {
  type DevinProfileConfig,
  readDevinProfileConfig,
} from '../../../../contracts/records/agents/devinProfile.ts'

export const DEVIN_CLOUD_PLATFORMS = ['linux', 'macos', 'windows'] as const
/**
 * Needs at least two parts joined by slashes: `a/b` and `a/b/c` match, `c` and `a/` don't.
 */
const DEVIN_REPOSITORY_PATTERN = /^[\w.-]+(\/[\w.-]+)+$/
const LONGEST_ENTRY = 512
const MOST_REPOSITORIES = 100

/** The settings for Devin's cloud. `keep` and an undefined platform stand for the organization's default. */
export type DevinCloudForm = {
  repositoryMode: 'keep' | 'none' | 'list'
  repositoriesText: string
  /**
   * `agent` is stored as an empty persona, `custom` as the slug, and `keep` not at all.
   */
  personaMode: 'keep' | 'agent' | 'custom'
  personaSlug: string
  platform: (typeof DEVIN_CLOUD_PLATFORMS)[number] | undefined
}

export type DevinProfileForm = {
  authKind: DevinProfileConfig['auth']['kind']
  ownerId: string
  configPath: string
  orgId: string
  runtimeTarget: string
  agentType: string
  cloud: DevinCloudForm
}

export type DevinCloudFault =
  | 'repository-entry'
  | 'repository-duplicate'
  | 'repository-overflow'
  | 'persona-empty'
  | 'persona-overflow'

type Stored = Readonly<Record<string, unknown>>

/**
 * Reads the valid fields of a stored configuration and skips the others, so that the user can repair a
 * damaged one.
 */
export function devinFormFromConfig(config: Stored): DevinProfileForm {
  const text = (value: unknown) => (typeof value === 'string' ? value : '')
  const auth = isRecord(config.auth) ? config.auth : {}
  const { repositories, persona, platform } = isRecord(config.cloudDefaults)
    ? config.cloudDefaults
    : ({} as Stored)
  // Stays undefined when no array is stored, which gives `keep`. An array that loses all its
  // entries, such as `[7]`, becomes `[]` and gives `none`.
  const entries = Array.isArray(repositories)
    ? repositories.filter((entry) => typeof entry === 'string')
    : undefined
  return {
    authKind:
      auth.kind === 'native-default' || auth.kind === 'owner-reference' ? auth.kind : 'isolated-owner',
    ownerId: text(auth.ownerId),
    configPath: text(config.configPath),
    orgId: text(config.orgId),
    runtimeTarget: text(config.runtimeTarget),
    agentType: text(config.agentType),
    cloud: {
      repositoryMode: entries ? (entries.length > 0 ? 'list' : 'none') : 'keep',
      repositoriesText: entries?.join(', ') ?? '',
      personaMode: typeof persona === 'string' ? (persona ? 'custom' : 'agent') : 'keep',
      personaSlug: text(persona),
      platform: DEVIN_CLOUD_PLATFORMS.find((known) => known === platform),
    },
  }
}

export function validateDevinCloudForm(form: DevinCloudForm): DevinCloudFault[] {
  // Text left over from another mode is ignored, so it can't cause a fault.
  const entries = form.repositoryMode === 'list' ? splitRepositoryList(form.repositoriesText) : []
  const slug = form.personaMode === 'custom' ? form.personaSlug.trim() : undefined
  const faults: (DevinCloudFault | false)[] = [
    entries.some((entry) => entry.length > LONGEST_ENTRY || !DEVIN_REPOSITORY_PATTERN.test(entry)) &&
      'repository-entry',
    new Set(entries).size < entries.length && 'repository-duplicate',
    entries.length > MOST_REPOSITORIES && 'repository-overflow',
    slug === '' && 'persona-empty',
    slug !== undefined && slug.length > LONGEST_ENTRY && 'persona-overflow',
  ]
  return faults.filter((fault) => fault !== false)
}

/** Builds the configuration to store. Keeps stored fields that the form doesn't support. */
export function buildDevinProfileConfig(stored: Stored, form: DevinProfileForm): Record<string, unknown> {
  const { authKind: kind, ownerId, runtimeTarget } = form
  const isCloud = runtimeTarget === 'cloud'
  // The form's values come after the stored ones, and an undefined value overrides a stored one
  // before `withoutAbsent` removes the key. That is how a cleared field disappears. Outside the
  // cloud, the stored cloud settings pass through unchanged.
  return withoutAbsent({
    ...stored,
    format: 2,
    auth: kind === 'owner-reference' ? { kind, ownerId } : { kind },
    configPath: form.configPath.trim() || undefined,
    orgId: form.orgId.trim() || undefined,
    runtimeTarget: runtimeTarget || undefined,
    agentType: isCloud ? undefined : form.agentType.trim() || undefined,
    cloudDefaults: isCloud ? buildCloudDefaults(stored.cloudDefaults, form.cloud) : stored.cloudDefaults,
  })
}

/** Whether two configurations are valid and equal, regardless of the order of their fields. */
export function isSameDevinConfig(a: unknown, b: unknown): boolean {
  // `JSON.stringify` calls this for nested values too, so records are sorted at each depth.
  const sorted = (_key: string, value: unknown) =>
    isRecord(value)
      ? Object.fromEntries(Object.entries(value).toSorted(([x], [y]) => x.localeCompare(y)))
      : value
  const [first, second] = [a, b]
    .map(readDevinProfileConfig)
    .map((view) => view.status === 'ok' && JSON.stringify(view.config, sorted))
  // Two invalid configurations both give false, which must not count as equal.
  return first !== false && first === second
}

function buildCloudDefaults(stored: unknown, form: DevinCloudForm): Stored | undefined {
  // `keep` overrides the stored value with undefined and so removes it, while `none` writes an
  // empty list.
  const defaults = withoutAbsent({
    ...(isRecord(stored) && stored),
    repositories: { keep: undefined, none: [], list: splitRepositoryList(form.repositoriesText) }[
      form.repositoryMode
    ],
    persona: { keep: undefined, agent: '', custom: form.personaSlug.trim() }[form.personaMode],
    platform: form.platform,
  })
  return Object.keys(defaults).length > 0 ? defaults : undefined
}

/**
 * A blank entry turns into an empty array, which `flatMap` drops: `a/b, ,c/d` gives two entries.
 */
const splitRepositoryList = (text: string) => text.split(',').flatMap((entry) => entry.trim() || [])

/**
 * Drops only undefined. Empty strings and lists stay, because they are settings of their own.
 */
const withoutAbsent = (record: Stored) =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined))
