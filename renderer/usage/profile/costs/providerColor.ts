import { listProviderManifests } from '../../../agents/providerManifest.ts'
import { normalizeProviderKind } from '../../../contracts/records/agents/providerKind.ts'
import { MODEL_KEY_SEPARATOR } from '../../../contracts/records/usage/activityDays.ts'

const PROVIDER_COLORS = [
  '#d97757',
  '#60a5fa',
  '#4d9f8a',
  '#a78bfa',
  '#f59e0b',
  '#34d399',
  '#f472b6',
  '#38bdf8',
  '#fb923c',
  '#818cf8',
  '#2dd4bf',
  '#e879f9',
  '#a3e635',
  '#fb7185',
  '#94a3b8',
] as const

let places: ReadonlyMap<string, number> | undefined

/**
 * Returns the color of a provider, which is the same in all charts and tables. All profiles of an agent share
 * it.
 */
export function providerColor(provider: string): string {
  places ??= new Map(listProviderManifests().map(({ kind }, index) => [kind.toLowerCase(), index]))
  const kind = normalizeProviderKind(provider).toLowerCase()
  return PROVIDER_COLORS[(places.get(kind) ?? hash(kind)) % PROVIDER_COLORS.length]!
}

function hash(text: string): number {
  let value = 0
  for (let index = 0; index < text.length; index += 1) {
    value = (Math.imul(value, 31) + text.charCodeAt(index)) >>> 0
  }
  return value
}

/** Returns the provider of a model's key in the statistics. */
export function modelProviderKind(modelKey: string): string | undefined {
  const end = modelKey.indexOf(MODEL_KEY_SEPARATOR)
  return end > 0 ? normalizeProviderKind(modelKey.slice(0, end)) : undefined
}
