/*
 * Turns the status of each agent into entries for a model menu, where an entry joins an agent with
 * a presentation mode, possibly a runtime variant, and the capabilities that apply there. The
 * settings list goes through every mode and ready variant of one agent and drops entries with
 * nothing to select. The picker builds one entry per agent and then takes the hidden models out.
 * The key for the hidden models comes from the finished entry, so the entry has to exist before
 * they can be looked up.
 */
import {
  defaultProviderEntry,
  hiddenModelsKeyFor,
  hiddenModelsKeyOfEntry,
  modelPickerKeyFor,
  type ModelPickerProvider,
  providerEntryLabel,
} from '../../../agents/menu/providerEntries.ts'
import { removeHiddenModels } from '../../../agents/modelOptions.ts'
import { resolvePresentationCapabilities } from '../../../agents/presentationStatus.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import type { ProviderCapabilities } from '../../../contracts/records/agents/capabilities.ts'
import type { PresentationMode } from '../../../contracts/records/threads/threadConfig.ts'

/* Builds the entries for agents in the model menu. */

export function providerEntryForMode(
  status: AgentStatus,
  mode: PresentationMode,
  variant?: string,
): ModelPickerProvider {
  const { kind, label, icon, runtimeVariants = {} } = status
  const inMode = resolvePresentationCapabilities(status.capabilities, mode)
  const named = inMode.runtimeLabel?.toLowerCase()
  // A variant passed by the caller wins. Otherwise the lower-cased runtime label names the
  // variant, but only if a variant of that name exists and runs in this mode.
  const runtimeVariant =
    variant ?? (named && runtimeVariants[named]?.presentationMode === mode ? named : undefined)
  // Falls back to the mode's capabilities if the variant is unknown or brings none. The two keys
  // below still contain the variant's name in that case.
  const capabilities = (runtimeVariant ? runtimeVariants[runtimeVariant]?.capabilities : undefined) ?? inMode
  return {
    kind,
    label: providerEntryLabel({ label, capabilities }),
    presentationMode: mode,
    ...(runtimeVariant && { runtimeVariant }),
    ...(icon && { icon }),
    modelPickerKey: modelPickerKeyFor(kind, mode, runtimeVariant),
    hiddenModelsKey: hiddenModelsKeyFor(kind, mode, runtimeVariant),
    capabilities,
  }
}

/**
 * Returns the agent's entries for the settings that list its models. There are several if its models depend
 * on whether it runs in a terminal, or on which of its installed programs is used.
 */
export function providerEntriesForAgent(status: AgentStatus): ModelPickerProvider[] {
  const { capabilities } = status
  const modes = capabilities.presentationModes ?? [capabilities.presentationMode]
  const variants = Object.entries(status.runtimeVariants ?? {})
  // The default entry is enough only if there are no variants and no mode has a different list of
  // models.
  if (variants.length === 0 && !modes.some((mode) => hasPresentationModels(capabilities, mode))) {
    return [defaultProviderEntry(status)].filter(hasSelectableModel)
  }
  return modes
    .flatMap((mode) => {
      // If no variant is installed, signed in and meant for this mode, the mode still gets one
      // entry of its own.
      const ready = variants.filter(
        ([, { installed, authState, presentationMode }]) =>
          installed && authState === 'authenticated' && presentationMode === mode,
      )
      return ready.length > 0
        ? ready.map(([name]) => providerEntryForMode(status, mode, name))
        : providerEntryForMode(status, mode)
    })
    .filter(hasSelectableModel)
}

/** Returns one entry per agent, without the models that the user has hidden. */
export function providerEntriesForPicker(
  statuses: readonly AgentStatus[],
  options: {
    presentationMode?: PresentationMode
    resolvePresentationMode?: (status: AgentStatus) => PresentationMode
    hiddenModelsByAgent?: Readonly<Record<string, readonly string[] | undefined>>
    filterAgent?: (status: AgentStatus) => boolean
  } = {},
): ModelPickerProvider[] {
  const { presentationMode, resolvePresentationMode, hiddenModelsByAgent, filterAgent = () => true } = options
  return statuses
    .filter((status) => filterAgent(status))
    .map((status) => {
      // The resolver for the single agent takes precedence over the mode shared by all, and the
      // agent's own mode comes last.
      const mode =
        resolvePresentationMode?.(status) ?? presentationMode ?? status.capabilities.presentationMode
      const entry = providerEntryForMode(status, mode)
      return {
        ...entry,
        capabilities: removeHiddenModels(
          entry.capabilities,
          hiddenModelsByAgent?.[hiddenModelsKeyOfEntry(entry)],
        ),
      }
    })
}

export function hasPresentationModels(
  { models, presentationCapabilities }: ProviderCapabilities,
  mode: PresentationMode,
): boolean {
  // Compares ids without regard to order: [b, a] against [a, b] counts as the same list, [a]
  // against [a, b] as a different one.
  const own = presentationCapabilities?.[mode]?.models
  return (
    own !== undefined &&
    (own.length !== models.length || own.some(({ id }) => !models.some((model) => model.id === id)))
  )
}

export function hasSelectableModel({ capabilities }: Pick<ModelPickerProvider, 'capabilities'>): boolean {
  // A list that is empty or holds just 'auto' offers no real choice.
  return capabilities.models.some(({ id }) => id !== 'auto')
}
