import { normalizeEffort } from './threadConfig/effortNames.ts'

/*
 * Parses the options that some agents include in a model's id, such as "gpt-5-high-thinking-fast" or
 * "model[context=1m]".
 */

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

/** Returns the options in the first pair of brackets. If a key is repeated, the last one wins. */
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

/** Returns the current id of a renamed model, whose old id may still be stored. */
export function canonicalModelId(modelId: string): string {
  return modelId === 'gpt-5.1-codex' ? 'gpt-5.1-codex-max' : modelId
}
