import type { ModelFamily } from '../../renderer/contracts/records/agents/capabilities.ts'

/*
 * Some agents have no separate choice of effort or speed. They list each model several times,
 * as "gpt-5[low]" or "gpt-5-high-fast".
 */

type Listed = { value: string; name: string }
export type ModelVariant = { base: string; effort?: string; fast: boolean }

const EFFORTS = 'none|minimal|low|medium|high|xhigh|extra-high|max|ultra'
const BRACKET = new RegExp(`^(.+)\\[(${EFFORTS})\\]$`, 'i')
const SUFFIX = new RegExp(`^(.+)-(${EFFORTS})$`, 'i')

export function readModelVariant(id: string): ModelVariant {
  const plain = id.replace(/-fast$/i, '')
  const fast = plain !== id
  const [, base, effort] = BRACKET.exec(plain) ?? SUFFIX.exec(plain) ?? []
  return base && effort ? { base, effort: effort.toLowerCase(), fast } : { base: plain, fast }
}

/**
 * Returns the efforts of each model, in the agent's order, from ids such as `gpt-5[low]`. Ignores ids without
 * brackets, such as `gpt-5-low`, because their end may be a part of the name.
 */
export function effortsInBrackets(models: readonly { modelId: string }[]): Record<string, string[]> {
  const efforts: Record<string, string[]> = {}
  for (const { modelId } of models) {
    const [, base, effort] = BRACKET.exec(modelId) ?? []
    if (base && effort) (efforts[base] ??= []).push(effort.toLowerCase())
  }
  return efforts
}

/**
 * Groups models that only differ in effort or speed. A group needs at least two efforts: if "-max" is the
 * only one, it's a part of the model's name.
 */
export function findModelFamilies(models: readonly Listed[]): ModelFamily[] {
  const bases = new Set(models.map(({ value }) => readModelVariant(value).base))
  const byBase = new Map<string, (Listed & ModelVariant)[]>()
  for (const model of models) {
    const { fast, ...read } = readModelVariant(model.value)
    const plain = fast ? model.value.slice(0, -'-fast'.length) : model.value
    // If there is "codex-max-high", then "codex-max" is a separate model, and not "codex" with the effort
    // "max".
    const variant = bases.has(plain) ? { base: plain, fast } : { ...read, fast }
    byBase.set(variant.base, [...(byBase.get(variant.base) ?? []), { ...model, ...variant }])
  }
  return [...byBase].flatMap(([base, variants]) => {
    if (new Set(variants.flatMap(({ effort }) => effort ?? [])).size < 2) return []
    const usual =
      variants.find(({ effort, fast }) => !fast && (!effort || effort === 'medium')) ?? variants[0]!
    return {
      model: usual.value,
      label: withoutVariant(variants.find(({ value }) => value === base) ?? usual),
      selectors: [],
      bindings: { effort: 'model', fast: variants.some(({ fast }) => fast) ? 'model' : 'config' },
      members: variants.map(({ value, effort = 'default', fast }) => ({
        model: value,
        selections: {},
        effort,
        fast,
      })),
    }
  })
}

/** Removes effort and speed from a name: "GPT-5 High Fast" and "GPT-5 (high)" are both "GPT-5". */
function withoutVariant({ name, effort }: Listed & ModelVariant): string {
  const plain = name.replace(/[\s-]*\(?fast\)?$/i, '')
  const end = effort && new RegExp(`[\\s-]*[([]?${effort.replace('-', '[\\s-]')}[)\\]]?$`, 'i')
  return (end ? plain.replace(end, '') : plain).trim() || name
}
