import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { ProviderCapabilities } from '../../contracts/records/agents/capabilities.ts'
import type { PresentationMode } from '../../contracts/records/threads/threadConfig.ts'

/** An agent as listed in a model picker. An agent can have several entries, one per mode or runtime. */
export type ModelPickerProvider = {
  kind: string
  label: string
  presentationMode?: PresentationMode
  runtimeVariant?: string
  icon?: string
  modelPickerKey?: string
  hiddenModelsKey?: string
  /**
   * What the agent can do. Leave out hidden models, except where the user selects which models are visible.
   * Pass the same object until something changes, because the menu uses it as the key for its cached rows.
   */
  capabilities: ProviderCapabilities
}

export function modelPickerKeyFor(kind: string, mode?: PresentationMode, runtimeVariant?: string): string {
  return [kind, mode, runtimeVariant].filter(Boolean).join('/')
}

/**
 * Returns the key under which an agent's hidden models are stored. Each runtime of the chat mode has its own
 * key, and everything else shares one.
 */
export function hiddenModelsKeyFor(kind: string, mode?: PresentationMode, runtimeVariant?: string): string {
  return mode === 'gui' && runtimeVariant ? `${kind}-${runtimeVariant}` : kind
}

export const modelPickerKeyOfEntry = (entry: ModelPickerProvider): string =>
  entry.modelPickerKey ?? entry.kind

export const hiddenModelsKeyOfEntry = (
  entry: Pick<ModelPickerProvider, 'kind' | 'hiddenModelsKey'>,
): string => entry.hiddenModelsKey ?? entry.kind

/**
 * Returns the agent's name. Adds the name of the program that runs the agent if the host wants it to be
 * shown.
 */
export function providerEntryLabel({
  label,
  capabilities,
}: Pick<ModelPickerProvider, 'label' | 'capabilities'>): string {
  const runtime = capabilities.showRuntimeLabelInPicker ? capabilities.runtimeLabel : undefined
  return runtime && !label.endsWith(runtime) ? `${label} ${runtime}` : label
}

/** Returns a single entry, for an agent that has the same models in all modes. */
export function defaultProviderEntry(agent: AgentStatus): ModelPickerProvider {
  const { kind, icon, capabilities } = agent
  return {
    kind,
    label: providerEntryLabel(agent),
    icon,
    modelPickerKey: kind,
    hiddenModelsKey: kind,
    capabilities,
  }
}

/** Finds an agent's entry for a mode. An entry without a mode matches every mode. */
export function findProviderEntry(
  providers: readonly ModelPickerProvider[],
  kind: string | undefined,
  mode: PresentationMode | undefined,
): ModelPickerProvider | undefined {
  const ofKind = providers.filter((entry) => entry.kind === kind)
  return (
    ofKind.find((entry) => !mode || entry.presentationMode === mode) ??
    ofKind.find((entry) => !entry.presentationMode)
  )
}
