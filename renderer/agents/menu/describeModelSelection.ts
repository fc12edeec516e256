import { resolveModelLabel } from '../modelLabels.ts'
import { normalizeProviderModelId } from '../providerManifest.ts'
import type { ModelMenuProps } from './modelMenuProps.ts'
import { distinctSubLabel, buildModelPickRow, modelFamilyDisplay, splitModelLabel } from './modelPickRows.ts'
import { findProviderEntry, modelPickerKeyOfEntry, type ModelPickerProvider } from './providerEntries.ts'

export type ModelSelection = {
  entry?: ModelPickerProvider
  /** The model's id as the agent lists it. The stored id may be spelled differently. */
  model: string
  mainLine: string
  secondLine?: string
  /**
   * The ids of all rows that show the selected model or crew. It can also be listed among the favourites and
   * the recent ones.
   */
  keys: string[]
}

/** Returns the text of the menu's button, and the rows to mark as selected. */
export function describeModelSelection(props: ModelMenuProps): ModelSelection {
  const { providers, currentAgentKind: kind = '', currentModel = '', optionScope, crewSection } = props
  if (optionScope) {
    return {
      model: currentModel,
      mainLine: optionScope.options.find(({ id }) => id === currentModel)?.label ?? currentModel,
      secondLine: props.triggerAppearance === 'field' ? undefined : optionScope.label,
      keys: [`model:${kind}:${currentModel}`],
    }
  }

  const entry =
    findProviderEntry(providers, kind, props.presentationMode) ??
    findProviderEntry(providers, kind, undefined)
  const model = normalizeProviderModelId(kind, currentModel, entry?.capabilities.models ?? [])
  const crewId = crewSection?.currentCrewId
  const crewKeys = crewId ? [`fav:crew:${crewId}`, `recent:crew:${crewId}`, `crew:${crewId}`] : []
  if (crewSection?.current) return { entry, model, mainLine: crewSection.current.name, keys: crewKeys }

  const family = modelFamilyDisplay(entry?.capabilities, model)
  const listed = entry?.capabilities.models.find(({ id }) => id === model)
  const { name, hint } = splitModelLabel(family?.familyLabel ?? resolveModelLabel(entry, model) ?? model)
  const summary = entry && listed && (distinctSubLabel(buildModelPickRow(listed, entry.capabilities)) ?? hint)
  const providerKey = entry ? modelPickerKeyOfEntry(entry) : kind
  const modelKeys = [
    `fav:${kind}:${model}`,
    `recent:${kind}:${model}`,
    `model:${providerKey}:${family?.representativeModel ?? model}`,
    `model-exact:${providerKey}:${model}`,
  ]
  return {
    entry,
    model,
    mainLine: name,
    secondLine: family
      ? props.showFamilySelectionSummary === false
        ? undefined
        : family.selectorSummary
      : summary,
    keys: crewId ? crewKeys : modelKeys,
  }
}
