import { hiddenModelsKeyOfEntry, type ModelPickerProvider } from '../menu/providerEntries.ts'
import { removeHiddenModels } from '../modelOptions.ts'

export type HiddenModelsByKey = Readonly<Record<string, readonly string[] | undefined>>

/**
 * Returns the hidden models for each storage key. If the user has never changed them, these are the models
 * that are hidden by default. Several modes of an agent may share a key. A model is then only hidden by
 * default if none of them shows it.
 */
export function resolveHiddenModelsByKey(
  providers: readonly ModelPickerProvider[],
  stored: HiddenModelsByKey,
): Record<string, readonly string[]> {
  const keys = [...new Set(providers.map(hiddenModelsKeyOfEntry))]
  const entriesOf = (key: string) => providers.filter((entry) => hiddenModelsKeyOfEntry(entry) === key)
  return Object.fromEntries(keys.map((key) => [key, stored[key] ?? hiddenByDefault(entriesOf(key))]))
}

function hiddenByDefault(entries: readonly ModelPickerProvider[]): string[] {
  const hidden = new Set(entries.flatMap(({ capabilities }) => capabilities.defaultHiddenModels ?? []))
  for (const { capabilities } of entries) {
    for (const { id } of removeHiddenModels(capabilities).models) hidden.delete(id)
  }
  return [...hidden]
}
