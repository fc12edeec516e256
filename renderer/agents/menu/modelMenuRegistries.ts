import type { ProviderCapabilities } from '../../contracts/records/agents/capabilities.ts'
import { lookupByProviderKind } from '../lookupByProviderKind.ts'
import type { PriceRange } from './priceRange.ts'

/* Lets the code for each agent customize how its models are shown in the model menu. */

export type ModelPrice = { hint: string; explanation: string; price: PriceRange }
type ModelPriceParser = (description: string) => ModelPrice | undefined
type PrimaryModels = (capabilities: ProviderCapabilities) => string[]

const priceParsers = new Map<string, ModelPriceParser>()
const primaryModels = new Map<string, PrimaryModels>()

export function registerModelPriceParser(kind: string, parser: ModelPriceParser): void {
  priceParsers.set(kind, parser)
}

export function parseModelPrice(kind: string, description: string | undefined): ModelPrice | undefined {
  return description ? lookupByProviderKind(priceParsers, kind)?.(description) : undefined
}

export function registerProviderPrimaryModels(kind: string, list: PrimaryModels): void {
  primaryModels.set(kind, list)
}

/** Returns the models that are listed before the provider's others. */
export function getProviderPrimaryModels(kind: string, capabilities: ProviderCapabilities): string[] {
  return lookupByProviderKind(primaryModels, kind)?.(capabilities) ?? []
}
