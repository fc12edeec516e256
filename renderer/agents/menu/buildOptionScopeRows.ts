/*
 * Turns a scope's options into model rows whose ids have the form `model:kind:id`, the same form
 * as the key by which describeModelSelection marks the current option.
 */
import type { ModelItem, ModelMenuOptionScope } from './modelMenuItem.ts'

export function buildOptionScopeRows(
  options: ModelMenuOptionScope['options'],
  search: string,
  agentKind: string,
  menuLabel: string,
): ModelItem[] {
  const query = search.trim().toLocaleLowerCase()
  // Searches label and hint as one string, and an empty search keeps all options.
  return options
    .filter(({ label, hint = '' }) => `${label} ${hint}`.toLocaleLowerCase().includes(query))
    .map(({ id, label, hint }) => ({
      type: 'model',
      id: `model:${agentKind}:${id}`,
      providerKind: agentKind,
      providerKey: agentKind,
      hiddenModelsKey: agentKind,
      providerLabel: menuLabel,
      modelId: id,
      label,
      optionHint: hint,
      isFavorite: false,
      hideFavoriteToggle: true,
    }))
}
