import { type CapabilityOption, OWN_MODEL } from './capabilities.ts'

/*
 * What the name of a model says about it. An agent with models of several providers, such as OpenCode, names them
 * "provider/model".
 */

/** Returns an empty text if the agent has only one provider. */
export const providerOf = (model: string): string => model.slice(0, Math.max(0, model.indexOf('/')))

/** Returns the models whose names begin with the same provider and word, such as "openai/gpt" or "opencode/claude". */
export function ofSameMaker(models: readonly CapabilityOption[], { id: model }: CapabilityOption) {
  const makerOf = (id: string) => /^.*\/\W*[a-z]*/i.exec(id)?.[0]
  return models.filter(({ id }) => makerOf(id) === makerOf(model))
}

/** Whether this is a model's name. In a terminal, agents don't say which model they use. */
export const isNamedModel = (model: string | undefined): model is string =>
  Boolean(model) && model !== OWN_MODEL.id

/** False if the model may run on the user's own machine. */
export const isOfCompany = (model: string): boolean => !providerOf(model) || COMPANIES.has(providerOf(model))

/** Whether the model belongs to the agent's own service, where some models are free and need no account. */
export const isOfOwnService = (model: string): boolean => /^(opencode|kilo)\//.test(model)

export const isFreeModel = (model: string): boolean =>
  isOfOwnService(model) && /(big-pickle|free)$/.test(model)

/** Words for the size of a model that is fast, cheap, and good enough for a few lines of text. */
export const SMALL_SIZES: readonly string[] = ['flash', 'haiku', 'lite', 'luna', 'mini', 'nano', 'small']

/**
 * Returns the newest small model. Its name has only a first word, a version and a size, as in "gpt-5-mini". Other
 * words stand for models that draw or speak, that cost more because they answer faster, or that are free.
 */
export function findSmallModel(models: readonly CapabilityOption[]): CapabilityOption | undefined {
  return models
    .filter(({ id }) => isSmall(id))
    .toSorted((a, b) => a.id.localeCompare(b.id, 'en', { numeric: true }))
    .at(-1)
}

function isSmall(model: string): boolean {
  const name = model.slice(model.lastIndexOf('/') + 1).toLowerCase()
  const words = name.split(/[^a-z\d]+/).filter((word) => !/^[a-z]?\d/.test(word))
  const sizes = words.filter((word) => SMALL_SIZES.includes(word))
  return sizes.length > 0 && words.slice(1).every((word) => sizes.includes(word))
}

/**
 * Names of model providers that are companies. Any other provider may be a server on the user's own machine.
 */
const COMPANIES: ReadonlySet<string> = new Set([
  'amazon-bedrock',
  'anthropic',
  'azure-openai-responses',
  'cerebras',
  'cloudflare-ai-gateway',
  'cloudflare-workers-ai',
  'deepseek',
  'fireworks',
  'github-copilot',
  'google',
  'google-antigravity',
  'google-gemini-cli',
  'google-vertex',
  'groq',
  'huggingface',
  'kilo',
  'kimi-code',
  'kimi-coding',
  'minimax',
  'minimax-cn',
  'mistral',
  'moonshotai',
  'moonshotai-cn',
  'nvidia',
  'openai',
  'openai-codex',
  'opencode',
  'opencode-go',
  'openrouter',
  'together',
  'vercel-ai-gateway',
  'xai',
  'xiaomi',
  'zai',
])
