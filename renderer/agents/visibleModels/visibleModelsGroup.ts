/**
 * Where to store that a row is hidden: the key of a list of hidden models, and the ids to add to that list. A
 * row for a model family has several ids.
 */
export type VisibleModelsTarget = { hiddenModelsKey: string; modelIds: readonly string[] }

export type VisibleModelRow = {
  type: 'model'
  id: string
  label: string
  contextDescription?: string | undefined
  supportsFast?: true | undefined
  subId?: string | undefined
  subLabel?: string | undefined
  /** The names of the agent's modes or runtimes that offer the model. Empty if all of them do. */
  surfaceBadges: readonly string[]
  /** Lowercase. */
  searchText: string
  targets: readonly VisibleModelsTarget[]
}

export type VisibleModelsSubHeader = {
  type: 'header-sub'
  id: string
  subKey: string
  label: string
  modelRows: readonly VisibleModelRow[]
}

export type VisibleModelsItem = VisibleModelRow | VisibleModelsSubHeader

/** A way to run an agent, such as a mode or a runtime, with its models. */
export type VisibleModelsSurface = {
  id: string
  label: string
  hiddenModelsKey: string
  items: readonly VisibleModelsItem[]
  models: readonly VisibleModelRow[]
}

/** An agent with its models. The unified lists combine the models of all its modes and runtimes. */
export type VisibleModelsGroup = {
  kind: string
  label: string
  icon?: string | undefined
  searchText: string
  surfaces: readonly VisibleModelsSurface[]
  unifiedItems: readonly VisibleModelsItem[]
  unifiedModels: readonly VisibleModelRow[]
}
