/*
 * Usage counts say what kind of thing was used, never which one. So these functions map each value to one of
 * the words below before it leaves the machine. Those for providers, models and efforts are idempotent,
 * because `sanitizeAnalyticsProperties` applies them again.
 */

const MODEL_FAMILIES: readonly [RegExp, string][] = [
  [/^(?:claude|sonnet|opus|haiku|fable)(?:[-._]|$)/, 'claude'],
  [/^(?:gemini|gemma)(?:[-._]|$)/, 'gemini'],
  [/^(?:qwen|qwq)/, 'qwen'],
  [/^deepseek(?:[-._]|$)/, 'deepseek'],
  [/^(?:kimi|moonshot)(?:[-._]|$)/, 'kimi'],
  [/^minimax(?:[-._]|$)/, 'minimax'],
  [/^(?:glm|chatglm)(?:[-._]|$)/, 'glm'],
  [/^composer(?:[-._]|$)/, 'composer'],
  [/^grok(?:[-._]|$)/, 'xai'],
  [/^llama(?:[-._]|$)/, 'meta'],
  [/^mistral(?:[-._]|$)/, 'mistral'],
  [/^(?:gpt|codex|chatgpt|o[134])(?:[-._]|$)/, 'openai'],
]

/**
 * The first matching pattern decides, and it sees only the part after the last slash:
 * "openai/gpt-5" is tested as "gpt-5" and gives "openai". Without a slash, `lastIndexOf` returns
 * -1, and the whole id is used.
 */
export function analyticsModelFamily(model: string | undefined): string {
  const id = normalizeModelId(model)
  if (isDefaultModel(id)) return 'default'
  const name = id.slice(id.lastIndexOf('/') + 1)
  return MODEL_FAMILIES.find(([pattern]) => pattern.test(name))?.[1] ?? 'other'
}

/** Returns the id of a publicly available model. Private and fine-tuned models become "other". */
export function analyticsModelId(model: string | undefined): string {
  const id = normalizeModelId(model)
  if (isDefaultModel(id)) return 'default'
  // Both checks are needed. "gpt-5-acme" belongs to a known family, but "acme" isn't a public
  // word. "mini" is a public word, but belongs to no family. Both become "other".
  return analyticsModelFamily(id) !== 'other' && isPublicModelId(id) ? id : 'other'
}

/**
 * Lowercases before removing the vendor suffix, because that pattern is lowercase: "GPT-5
 * (OpenAI)" becomes "gpt-5". Bracketed parts go, too, so "claude-opus-4[1m]" becomes
 * "claude-opus-4". A missing model becomes an empty id, which counts as the default.
 */
function normalizeModelId(model = ''): string {
  return model
    .trim()
    .toLowerCase()
    .replace(/\[[^\]]*\]/g, '')
    .replace(/\s*\((?:anthropic|google|openai)\)\s*$/, '')
    .trim()
}

function isDefaultModel(id: string): boolean {
  return id === '' || id === 'auto' || id === 'default'
}

const MODEL_VENDORS = new Set(
  'anthropic cursor deepseek google meta mistral moonshotai openai qwen xai'.split(' '),
)
/**
 * A word added here may leave the machine as part of a model id. A public model with a word that
 * is missing here is reported as "other".
 */
const MODEL_WORDS = new Set(
  (
    'air auto chat chatglm chatgpt claude code coder codex composer deepseek exp experimental fable fast flash ' +
    'gemini gemma glm gpt grok haiku high instruct k kimi latest lite llama low luna max medium mini minimax ' +
    'mistral moonshot nano oss opus preview pro qwq qwen reasoning sol sonnet spark terra thinking turbo ultra ' +
    'vision xhigh'
  ).split(' '),
)

function isPublicModelId(id: string): boolean {
  const slash = id.lastIndexOf('/')
  // Everything before the last slash must be one known vendor, so "proxy/openai/gpt-5" is
  // rejected.
  if (slash >= 0 && !MODEL_VENDORS.has(id.slice(0, slash))) return false
  const name = id.slice(slash + 1)
  if (!/^[a-z0-9][a-z0-9._-]{0,79}$/.test(name)) return false
  // A separator at the end, as in "gpt-5-", leaves an empty piece, which must not count as an
  // unknown word.
  const pieces = name.split(/[-._]+/).filter(Boolean)
  // Besides the known words, only version-like pieces pass, such as "5", "4o", "k2", "v3", "qwen3"
  // or "o3". One other piece rejects the whole id.
  return pieces.every((piece) => MODEL_WORDS.has(piece) || /^(?:(?:k|v|qwen)?\d+[a-z]?|o[134])$/.test(piece))
}

const EFFORTS = new Set('minimal low medium high xhigh max none ultra ultracode auto'.split(' '))

export function analyticsEffort(effort: string | undefined): string {
  const name = effort?.trim().toLowerCase() ?? ''
  if (name === '' || name === 'default') return 'default'
  return EFFORTS.has(name) ? name : 'other'
}

const PROVIDERS = new Set(
  (
    'acp-generic antigravity claude codex commandcode copilot cursor factory fx gemini grok kimi opencode pi ' +
    'qoder qwen'
  ).split(' '),
)

/** Returns the provider's name, without the instance that may follow after a colon. */
export function analyticsProviderKind(kind: string): string {
  const name = kind.trim().toLowerCase()
  const colon = name.indexOf(':')
  // With "codex:work", this keeps "codex". A colon at the very start names no provider, so that
  // text stays whole and ends up as "other".
  const provider = colon > 0 ? name.slice(0, colon) : name
  return PROVIDERS.has(provider) ? provider : 'other'
}

/**
 * The aliases must be lowercase, because the input is lowercased before the search. Each mode
 * lists its own name, so mapping a result again doesn't change it. Note that "default" means
 * `supervised`, not `default_permissions`.
 */
const PERMISSIONS: Readonly<Record<string, readonly string[]>> = {
  ask_for_approval: ['ask for approval', 'ask permissions', 'ask_for_approval', 'review-on-request'],
  auto_approve: ['auto', 'auto approve', 'auto edit', 'auto mode', 'auto-edit', 'auto_edit', 'auto_approve'],
  auto_review: ['auto review', 'auto-review', 'auto_review'],
  full_access: [
    'bypass permissions',
    'bypasspermissions',
    'full access',
    'full-access',
    'full_access',
    'yolo',
  ],
  default_permissions: ['default permissions', 'default-permissions', 'default_permissions'],
  supervised: ['default', 'supervised'],
}

export function analyticsPermissionMode(permission: string): string {
  const name = permission.trim().toLowerCase()
  return Object.keys(PERMISSIONS).find((mode) => PERMISSIONS[mode]?.includes(name)) ?? 'other'
}

/**
 * Any value but "plan" counts as "work", even a missing one.
 */
export function analyticsMode(mode: string | undefined): 'plan' | 'work' {
  return mode?.trim().toLowerCase() === 'plan' ? 'plan' : 'work'
}

export function onOffValue(isOn: boolean | undefined): 'on' | 'off' {
  return isOn ? 'on' : 'off'
}

/**
 * Upper bounds are inclusive: 50 gives "1_50", and 51 gives "51_200".
 */
export function sizeBucket(length: number): string {
  if (!Number.isFinite(length) || length < 0) return 'unknown'
  if (length === 0) return '0'
  if (length <= 50) return '1_50'
  if (length <= 200) return '51_200'
  if (length <= 1000) return '201_1000'
  return length <= 4000 ? '1001_4000' : 'gt_4000'
}

export function countBucket(count: number): string {
  if (!Number.isFinite(count) || count < 0) return 'unknown'
  if (count <= 1) return count > 0 ? '1' : '0'
  if (count <= 3) return '2_3'
  return count <= 10 ? '4_10' : 'gt_10'
}

/**
 * The bounds are exclusive and must stay in ascending order, because `durationBucket` takes the
 * first one above the duration. So 10,000 ms is no longer "lt_10s", but "10s_1m".
 */
const DURATIONS: readonly [seconds: number, name: string][] = [
  [10, 'lt_10s'],
  [60, '10s_1m'],
  [300, '1m_5m'],
  [900, '5m_15m'],
  [1800, '15m_30m'],
  [3600, '30m_1h'],
]

export function durationBucket(ms: number): string {
  if (!Number.isFinite(ms) || ms < 0) return 'unknown'
  // From 3,600,000 ms on, no bound is above the duration, which leaves "gte_1h".
  return DURATIONS.find(([seconds]) => ms < seconds * 1000)?.[1] ?? 'gte_1h'
}
