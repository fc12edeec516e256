import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { ProviderCapabilities } from '../../contracts/records/agents/capabilities.ts'
import type { PresentationMode } from '../../contracts/records/threads/threadConfig.ts'

/** An agent as a model picker offers it. One kind may have several: one for each mode or runtime. */
export type ModelPickerProvider = {
  kind: string
  label: string
  presentationMode?: PresentationMode
  runtimeVariant?: string
  icon?: string
  modelPickerKey?: string
  hiddenModelsKey?: string
  /** Without hidden models. Keep the object while nothing changes: rows are cached by it. */
  capabilities: ProviderCapabilities
}

export function modelPickerKeyFor(kind: string, mode?: PresentationMode, runtimeVariant?: string): string {
  return [kind, mode, runtimeVariant].filter(Boolean).join('/')
}

/** A model is hidden in all modes of an agent at once. Only a runtime behind the interface has a list of its own. */
export function hiddenModelsKeyFor(kind: string, mode?: PresentationMode, runtimeVariant?: string): string {
  return mode === 'gui' && runtimeVariant ? `${kind}-${runtimeVariant}` : kind
}

export const modelPickerKeyOfEntry = (entry: ModelPickerProvider): string =>
  entry.modelPickerKey ?? entry.kind

export const hiddenModelsKeyOfEntry = (
  entry: Pick<ModelPickerProvider, 'kind' | 'hiddenModelsKey'>,
): string => entry.hiddenModelsKey ?? entry.kind

/** The agent's name, followed by that of its runtime where the host asks for it. */
export function providerEntryLabel({
  label,
  capabilities,
}: Pick<ModelPickerProvider, 'label' | 'capabilities'>): string {
  const runtime = capabilities.showRuntimeLabelInPicker ? capabilities.runtimeLabel : undefined
  return runtime && !label.endsWith(runtime) ? `${label} ${runtime}` : label
}

/** The one entry of an agent that has the same models in every mode. */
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

/** The entry of a kind in a mode; one that names no mode serves all. */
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
