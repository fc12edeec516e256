import type { ReactNode } from 'react'
import type { ModelPick } from '../../contracts/records/agents/modelPicks.ts'
import type { PresentationMode } from '../../contracts/records/threads/threadConfig.ts'
import type { Message } from '../../frame/text/t.ts'

/** A row of the model menu. Its `id` is unique in the list. */
export type ModelMenuItem = MenuHeaderItem | SelectableMenuItem

export type SelectableMenuItem =
  | ModelItem
  | CrewItem
  | { type: 'new-crew'; id: string; label: string; meta: string }

export type MenuHeaderItem =
  | { type: 'header-plain'; id: string; label: Message }
  | { type: 'header-crews'; id: string }
  | ({ type: 'header-provider'; id: string; label: string } & ProviderFields)
  | ({ type: 'header-sub'; id: string; label: string; subId: string } & ProviderFields)

export type ProviderFields = {
  providerKind: string
  providerKey: string
  hiddenModelsKey: string
  providerLabel: string
  providerIcon?: string
}

export type ModelItem = ProviderFields & {
  type: 'model'
  id: string
  modelId: string
  label: string
  presentationMode?: PresentationMode
  subProviderLabel?: string
  contextDescription?: string
  tooltipDescription?: string
  priceLine?: string
  optionHint?: string
  showProviderIcon?: boolean
  supportsFast?: boolean
  /**
   * Set if the row stands for a family of similar models. Another control then selects one of these models.
   */
  familyModelIds?: string[]
  favoriteRef?: ModelPick
  recentRef?: ModelPick
  isFavorite: boolean
  hideFavoriteToggle?: boolean
}

export type CrewMenuEntry = {
  crewId: string
  name: string
  leadLabel: string
  leadKind: string
  helperKinds: readonly string[]
  /** Describes the crew: one line for the lead agent, and one for each role. */
  details: string
}

export type CrewItem = CrewMenuEntry & {
  type: 'crew'
  id: string
  isFavorite: boolean
  isRecent?: boolean
  lastUsedAt?: number
}

export type CrewMenuChoice = { crewId: string } | { newCrew: true }

export type CrewMenuSection = {
  entries: readonly CrewMenuEntry[]
  /** The selected crew, even if the user hasn't saved it. */
  current?: { name: string }
  currentCrewId?: string
  canCreate?: boolean
  onlyCrews?: boolean
  onSelect: (choice: CrewMenuChoice) => void
}

/** Options that the menu lists instead of models, for example the variants of a model family. */
export type ModelMenuOptionScope = {
  label: string
  icon?: ReactNode
  options: readonly { id: string; label: string; hint?: string }[]
}

export type ModelMenuChange = {
  agentKind: string
  model: string
  presentationMode?: PresentationMode
  selectionIntent: 'family' | 'exact'
}

export const isSelectableItem = (item: ModelMenuItem): item is SelectableMenuItem =>
  !item.type.startsWith('header')
