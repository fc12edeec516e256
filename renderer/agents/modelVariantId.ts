import { normalizeEffort } from './threadConfig/effortNames.ts'

/* Some agents write a model's options into its id: "gpt-5-high-thinking-fast", "model[context=1m]". */

export type ParsedModelVariant = {
  baseId: string
  effort?: string
  contextSize?: string
  fast: boolean
  thinking: boolean
}

export function parseModelVariantId(modelId: string): ParsedModelVariant {
  const options = parseBracketOptions(modelId)
  const withFast = stripBracketOptions(modelId)
  const text = withFast.replace(/-fast$/i, '')
  const suffix = /-(none|low|medium|high|xhigh|extra-high|max)(?=$|-thinking$)/i.exec(text)
  const effort = options.get('reasoning') ?? options.get('effort') ?? suffix?.[1]
  const contextSize = options.get('context')
  const withoutEffort = suffix
    ? text.slice(0, suffix.index) + text.slice(suffix.index + suffix[0].length)
    : text
  return {
    baseId: withoutEffort.replace(/-thinking$/i, ''),
    ...(effort !== undefined && { effort: normalizeEffort(effort) }),
    ...(contextSize !== undefined && { contextSize }),
    fast: options.get('fast') === 'true' || text !== withFast,
    thinking: options.get('thinking') === 'true' || /-thinking$/i.test(text),
  }
}

/** The keys and values of the first bracket group; a later key wins. */
export function parseBracketOptions(modelId: string): Map<string, string> {
  const group = /\[([^\]]*)\]/.exec(modelId)?.[1] ?? ''
  const pairs = group.split(',').flatMap((item) => {
    const [key = '', value = ''] = item.split('=').map((part) => part.trim())
    return key && value ? [[key, value] as const] : []
  })
  return new Map(pairs)
}

export function stripBracketOptions(modelId: string): string {
  return modelId.replace(/\[[^\]]*\]/g, '')
}

/** One model was renamed while its old id lives on in saved choices. */
export function canonicalModelId(modelId: string): string {
  return modelId === 'gpt-5.1-codex' ? 'gpt-5.1-codex-max' : modelId
}
