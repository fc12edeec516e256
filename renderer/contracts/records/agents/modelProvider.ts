import * as z from 'zod'
import { flag, lazy, nonEmpty, text } from '../../kit.ts'

export const MODEL_PROVIDER_PROTOCOLS = [
  'openai-completions',
  'openai-responses',
  'anthropic-messages',
] as const

/** A service that an agent may take models from. Its key is kept by the host and never sent back. */
export const ModelProviderSchema = lazy(() =>
  z.object({
    id: nonEmpty,
    name: nonEmpty,
    /** Empty for a provider that the host knows by its id. */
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
