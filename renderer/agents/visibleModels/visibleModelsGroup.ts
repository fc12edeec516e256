/** One place where a row's visibility is stored. A family stands for all its members. */
export type VisibleModelsTarget = { hiddenModelsKey: string; modelIds: readonly string[] }

export type VisibleModelRow = {
  type: 'model'
  id: string
  label: string
  contextDescription?: string | undefined
  supportsFast?: true | undefined
  subId?: string | undefined
  subLabel?: string | undefined
  /** The surfaces that have the model, unless all do. */
  surfaceBadges: readonly string[]
  /** In lower case. */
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

/** One way to run an agent, with the models that it offers there. */
export type VisibleModelsSurface = {
  id: string
  label: string
  hiddenModelsKey: string
  items: readonly VisibleModelsItem[]
  models: readonly VisibleModelRow[]
}

/** One agent. Its unified rows join the rows of all its surfaces. */
export type VisibleModelsGroup = {
  kind: string
  label: string
  icon?: string | undefined
  searchText: string
  surfaces: readonly VisibleModelsSurface[]
  unifiedItems: readonly VisibleModelsItem[]
  unifiedModels: readonly VisibleModelRow[]
}
