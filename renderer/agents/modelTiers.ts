import { SMALL_SIZES } from '../contracts/records/agents/modelNames.ts'

export type ModelTier = (typeof TIERS)[number]
type Candidate = { agentKind: string; model: string; label?: string }

const FAST_OR_CHEAP = new RegExp(String.raw`\b(${[...SMALL_SIZES, 'fast', 'spark'].join('|')})\b`, 'i')
const TIERS = ['fast-cheap', 'balanced', 'max-capability'] as const

export function classifyModelTier(model: string, label = ''): ModelTier {
  const text = `${model} ${label}`
  if (FAST_OR_CHEAP.test(text)) return 'fast-cheap'
  return /\b(opus|fable|pro|max|ultra|big|terra|astra)\b/i.test(text) ? 'max-capability' : 'balanced'
}

/**
 * Returns one of the cheapest models other than the current one, for a new helper in a crew. Prefers a model
 * of the same agent.
 */
export function pickFallbackCandidateByTier<One extends Candidate>(
  candidates: readonly One[],
  current: Candidate,
): One | undefined {
  const isOwn = ({ agentKind }: One) => agentKind === current.agentKind
  const others = candidates.filter((one) => !isOwn(one) || one.model !== current.model)
  for (const tier of TIERS) {
    const ofTier = others.filter(({ model, label }) => classifyModelTier(model, label) === tier)
    if (ofTier.length > 0) return ofTier.find(isOwn) ?? ofTier[0]
  }
  return candidates[0]
}
