/*
 * Turns model ids and settings into the texts shown for them. `formatModelSelectionLabel`
 * describes a whole selection and takes the model's name from the agent's list, whereas
 * `modelDisplayName` works from the id's pattern and an optional label. Efforts are either
 * translated by `effortLabel` or kept in English by `effortDisplayName`.
 */
import type { AgentStatus } from '../contracts/records/agents/agentStatus.ts'
import { OWN_MODEL } from '../contracts/records/agents/capabilities.ts'
import { type Message, msg, t } from '../frame/text/t.ts'
import { normalizeEffort } from './threadConfig/effortNames.ts'
import { stripBracketOptions } from './modelVariantId.ts'
import { normalizeProviderModelConfig, normalizeProviderModelId } from './providerManifest.ts'

/**
 * The keys are normalized efforts, so look them up only after `normalizeEffort`. The values are
 * messages that are translated at each use.
 */
const effortLabels = new Map<string, Message>([
  ['auto', msg('Auto')],
  ['none', msg('None', 'effort of a model')],
  ['minimal', msg('Minimal')],
  ['low', msg('Low')],
  ['default', msg('Default')],
  ['medium', msg('Medium')],
  ['high', msg('High')],
  ['xhigh', msg('Extra high')],
  ['max', msg('Max')],
])

export function effortLabel(effort: string): string {
  const label = effortLabels.get(normalizeEffort(effort))
  return label ? t(label) : effort.charAt(0).toUpperCase() + effort.slice(1)
}

/** Returns the English name of an effort. Used in the names of models, which are never translated. */
export function effortDisplayName(effort: string): string {
  return effort === 'xhigh' || effort === 'xHigh' ? 'Extra High' : capitalizeFirst(effort)
}

/** Leaves a text of only one letter unchanged. */
export function capitalizeFirst(text: string): string {
  return text.length > 1 ? text.charAt(0).toUpperCase() + text.slice(1) : text
}

/** Formats model, effort and fast mode in one line. */
export function formatModelSelectionLabel(
  agent: AgentStatus | undefined,
  selection: { model?: string; effort?: string; fast?: boolean },
): string {
  // Only fast mode is taken from the normalized configuration, because a model id can imply it.
  // `resolveModelLabel` normalizes the model itself.
  const { fast } = normalizeProviderModelConfig(
    agent?.kind ?? '',
    selection,
    agent?.capabilities.models ?? [],
  )
  const { model, effort } = selection
  return [resolveModelLabel(agent, model), effort && effortLabel(effort), fast && t('Fast')]
    .filter(Boolean)
    .join(' · ')
}

export function resolveModelLabel(
  agent: Pick<AgentStatus, 'kind' | 'capabilities'> | undefined,
  model: string | undefined,
): string | undefined {
  if (!model) return undefined
  const models = agent?.capabilities.models ?? []
  const normalized = normalizeProviderModelId(agent?.kind ?? '', model, models)
  // `OWN_MODEL` comes last, so an entry of the agent with the same id wins. An unlisted model is
  // shown by its normalized id.
  return [...models, OWN_MODEL].find(({ id }) => id === normalized)?.label ?? normalized
}

/** Derives a display name from a model's id. */
export function modelDisplayName(id: string, label?: string): string {
  if (id === 'default') return 'Auto'
  const composer = /^composer-(\d+(?:\.\d+)?)$/i.exec(id)
  if (composer) return `Composer ${composer[1]}`
  const gpt = /^gpt-(\d+(?:\.\d+)?)(?:-([a-z]+))?$/i.exec(id)
  // Codex has to be tried first, because `gpt-5-codex` also matches the general pattern and would
  // become "GPT-5 Codex" instead of "Codex 5".
  const known = codexModelLabel(id) ?? (gpt && words(`GPT-${gpt[1]}`, gpt[2])) ?? claudeModelLabel(id)
  if (known) return known
  // An empty label counts as missing, hence `||`.
  const source = /^(?:gemini|grok|kimi)-/i.test(id) ? id : label || id
  return words(...stripBracketOptions(source).split(/[-_/]/))
}

export function codexModelLabel(id: string): string | undefined {
  const match = /^gpt-(\d+(?:\.\d+)?)-codex(?:-(spark|max|mini))?$/i.exec(id)
  return match ? words('Codex', match[1], match[2]) : undefined
}

function claudeModelLabel(id: string): string | undefined {
  // The minor version has at most two digits, so an eight-digit suffix directly after the major
  // version is read as the date. Without a match, all parts are undefined and so is the result.
  const [, family, major, minor, date] =
    /^claude-(opus|sonnet|haiku)-(\d+)(?:-(\d{1,2}))?(?:-(\d{8}))?$/i.exec(id) ?? []
  return family && words(family, minor ? `${major}.${minor}` : major, date && `(${date})`)
}

function words(...pieces: (string | undefined)[]): string {
  // Missing pieces are skipped, so callers can pass optional groups of a match directly.
  return pieces.flatMap((piece) => (piece ? capitalizeFirst(piece) : [])).join(' ')
}
