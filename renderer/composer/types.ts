import type { ReactNode } from 'react'
import type { EffortChoices } from '../agents/controls/EffortControl.tsx'
import type { CrewMenuSection, ModelMenuChange } from '../agents/menu/modelMenuItem.ts'
import type { ModelPickerProvider } from '../agents/menu/providerEntries.ts'
import type { ProviderCapabilities, SlashCommandEntry } from '../contracts/records/agents/capabilities.ts'
import type { PromptSegment } from '../contracts/records/threads/promptSegment.ts'
import type {
  AgentSelection,
  Crew,
  CrewBinding,
  PresentationMode,
  ThreadConfig,
} from '../contracts/records/threads/threadConfig.ts'
import type { Message } from '../frame/text/t.ts'
import type { CrewRoleTemplate } from './controls/crew/crewTemplates.ts'

/* The types that are shared between the composer and the components that use it. */

/** A control in the bar below the prompt. */
export type ComposerControl =
  | ProviderModelControl
  | EffortContextControl
  | CrewComposerControl
  | ToggleControl
  | StaticControl
  | MenuControl

export type ComposerControlKind = NonNullable<ComposerControl['kind']>
export type ComposerOption = { id: string; label: string }

type Collapsible = {
  hideLabelOnWrap?: boolean
  /** From 1 to 5: the wrap level at which the label is hidden. */
  tier?: number
}
type Usable = Collapsible & { isDisabled?: boolean }
type Openable = Usable & {
  /** A new value opens the control's menu. */
  openSignal?: number
}
type WithGlyph = {
  icon?: ReactNode
  /** Sets the icon, and identifies the control for keyboard shortcuts and analytics. */
  iconKind?: 'mode' | 'permission' | 'fast' | 'effort'
  iconOnly?: boolean
}

export type ProviderModelControl = Openable & {
  kind: 'provider-model'
  providers: readonly ModelPickerProvider[]
  currentAgentKind: string
  currentModel: string
  lockedAgentKind?: string
  machineKey?: string
  presentationMode?: PresentationMode
  crewSection?: CrewMenuSection
  onChange: (pick: ModelPick, options?: ModelPickOptions) => void
}

export type EffortContextControl = Openable &
  EffortChoices & { kind: 'effort-context'; familySelection?: FamilySelection }

export type CrewComposerControl = Openable & { kind: 'crew'; model: CrewRosterModel }

export type ToggleControl = Usable &
  WithGlyph & {
    kind: 'toggle'
    /**
     * Always English, because code compares it: "Plan", "Work", "Fast". Users see `displayLabel` if it is
     * set.
     */
    label: string
    displayLabel?: Message
    isSelected: boolean
    onChange?: (isSelected: boolean) => void
    disabledReason?: string
    /** Whether the label describes the current state instead of an option that can be enabled. */
    isCurrentState?: boolean
    fillIconOnSelect?: boolean
    className?: string
  }

export type StaticControl = Collapsible & {
  kind: 'static'
  value: string
  icon?: ReactNode
  iconOnly?: boolean
}

export type MenuControl = Usable &
  WithGlyph & {
    kind?: 'menu'
    options: readonly (ComposerOption | string)[]
    value: string
    placeholder?: string
    onChange?: (id: string) => void
  }

export type ModelPick = Omit<ModelMenuChange, 'selectionIntent'> &
  Partial<Pick<ModelMenuChange, 'selectionIntent'>>

/** The settings that are applied together with the selected model. `crew` changes the agent's helpers. */
export type ModelPickOptions = Pick<AgentSelection, 'effort' | 'fast' | 'contextSize'> & {
  crew?: CrewBinding
}

export type ConfigEditOrigin = 'family-resolved' | 'raw-pick'
export type ConfigPatchHandler = (patch: Partial<ThreadConfig>, origin?: ConfigEditOrigin) => void

export type ComposerControlsContext = {
  capabilities: ProviderCapabilities
  config: ThreadConfig
  isDisabled: boolean
  onConfigChange: ConfigPatchHandler
  presentationMode?: PresentationMode
}

export type FamilySelect = {
  options: readonly ComposerOption[]
  value: string
  onChange: (id: string) => void
}

/** Several models that work together, with one column of options for each. */
export type FamilySelection = {
  agentKind: string
  columns: readonly {
    id: string
    label: string
    icon?: ReactNode
    models: FamilySelect
    effort?: FamilySelect
  }[]
  /**
   * Whether the effort applies only to the model in the first column, or to all models that work together.
   */
  effortScope: 'primary' | 'shared'
}

/** The agents and models that can work as helpers of another agent. */
export type CrewHelperOptions = {
  providers: readonly ModelPickerProvider[]
  modelLabelOf: (selection: AgentSelection) => string
  selectionFor: (agentKind: string, model: string, intent?: 'family' | 'exact') => AgentSelection | undefined
  /** Returns the agent and model that a new helper uses by default, depending on the lead agent. */
  defaultSelectionFor: (lead: AgentSelection) => AgentSelection | undefined
}

/** The data and callbacks of the editor for a crew. */
export type CrewRosterModel = {
  binding: CrewBinding
  lead: AgentSelection
  savedCrew?: Crew
  helperOptions: CrewHelperOptions
  roleTemplates: readonly CrewRoleTemplate[]
  leadProviders: readonly ModelPickerProvider[]
  defaultHelper?: AgentSelection
  summary: string
  isDraft: boolean
  /**
   * Whether a helper's role may have an invalid name until the crew is saved, because the names are checked
   * then. Otherwise, invalid names aren't stored, because such a role would be dropped immediately.
   */
  isCheckedLater?: boolean
  isDisabled: boolean
  showFallbacks: boolean
  helperNote?: string
  leadFastControl?: ToggleControl
  /** `lead` is only passed if the lead agent changes together with its helpers. */
  onBindingChange: (binding: CrewBinding, lead?: AgentSelection) => void
  onLeadChange: (selection: AgentSelection) => void
  onSaveToCrew: (crew: Crew, binding: CrewBinding) => void
  onSaveAsNewCrew: (crew: Crew, binding: CrewBinding) => void
  onHandOff?: () => void
  onEditInSettings?: () => void
}

/** A change outside of the editor that is made in the same step as an edit. Undo and redo apply to both. */
export type EditParticipant = {
  undo: () => void
  redo: () => void
  /** Called when the edit can no longer be undone or redone, to free what `undo` and `redo` need. */
  dispose?: () => void
}

/** The only way for a parent component to read or change the editor. */
export type ComposerInputHandle = {
  serializeSegments: () => PromptSegment[]
  serialize: () => string
  /** Replaces the content. Undo can't go back to the previous content, unless `undoable` is set. */
  restoreFromSegments: (
    segments: readonly PromptSegment[],
    options?: { undoable?: boolean | EditParticipant },
  ) => void
  /** Whether the caret is on the first and on the last visible line. */
  caretLineEdges: () => { first: boolean; last: boolean }
  placeCaret: (edge: 'start' | 'end') => void
  focus: () => void
  /** Removes all content, without calling `onTextChange`. */
  clear: () => void
  insertText: (text: string) => void
  insertSegments: (segments: readonly PromptSegment[], options?: { atEnd?: boolean; focus?: boolean }) => void
  previewVoiceTranscript: (text: string) => void
  commitVoiceTranscript: (text: string) => void
  clearVoiceTranscriptPreview: () => void
  insertSlashCommand: (command: SlashCommandEntry) => void
}
