import * as z from 'zod'
import { flag, lazy, nonEmpty, text } from '../../kit.ts'

export const MODEL_PROVIDER_PROTOCOLS = [
  'openai-completions',
  'openai-responses',
  'anthropic-messages',
] as const

/** A service from which an agent can get models. The host stores its API key and never returns it. */
export const ModelProviderSchema = lazy(() =>
  z.object({
    id: nonEmpty,
    name: nonEmpty,
    /** The provider's address. Empty if the host can determine it from the id. */
    baseURL: text,
    protocol: z.enum(MODEL_PROVIDER_PROTOCOLS),
    modelIds: z.array(nonEmpty),
  }),
)
export type ModelProvider = z.infer<typeof ModelProviderSchema>

export const ConfiguredModelProviderSchema = lazy(() =>
  ModelProviderSchema.extend({
    credentialConfigured: flag,
    removable: flag,
    custom: flag.optional(),
  }),
)
export type ConfiguredModelProvider = z.infer<typeof ConfiguredModelProviderSchema>
