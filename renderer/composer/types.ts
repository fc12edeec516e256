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

/* What a composer's host and the composer tell each other. */

/** One control of the bar under the prompt. */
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
  /** 1 to 5: the label hides from this wrap level on. */
  tier?: number
}
type Usable = Collapsible & { isDisabled?: boolean }
type Openable = Usable & {
  /** Each new value opens the control's menu. */
  openSignal?: number
}
type WithGlyph = {
  icon?: ReactNode
  /** Also the control's role, for keys and analytics. */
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
    /** English, and compared by code: "Plan", "Work", "Fast". Users see `displayLabel`, when there is one. */
    label: string
    displayLabel?: Message
    isSelected: boolean
    onChange?: (isSelected: boolean) => void
    disabledReason?: string
    /** The label names the state that holds now, not an option to switch on. */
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

/** What comes along when the pick is a crew's lead. */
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

/** The models that work together as one family, a column for each. */
export type FamilySelection = {
  agentKind: string
  columns: readonly {
    id: string
    label: string
    icon?: ReactNode
    models: FamilySelect
    effort?: FamilySelect
  }[]
  /** Whether the control's own effort is that of the first column or of all. */
  effortScope: 'primary' | 'shared'
}

/** Who can be given a crew's roles. */
export type CrewHelperOptions = {
  providers: readonly ModelPickerProvider[]
  modelLabelOf: (selection: AgentSelection) => string
  selectionFor: (agentKind: string, model: string, intent?: 'family' | 'exact') => AgentSelection | undefined
  /** A good helper for that lead. */
  defaultSelectionFor: (lead: AgentSelection) => AgentSelection | undefined
}

/** A crew as the roster shows and edits it. */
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
  /** It is saved only once its roles have names of their own. Elsewhere a role without one would drop out at once. */
  isCheckedLater?: boolean
  isDisabled: boolean
  showFallbacks: boolean
  helperNote?: string
  leadFastControl?: ToggleControl
  /** With a lead, when that changes in the same step. */
  onBindingChange: (binding: CrewBinding, lead?: AgentSelection) => void
  onLeadChange: (selection: AgentSelection) => void
  onSaveToCrew: (crew: Crew, binding: CrewBinding) => void
  onSaveAsNewCrew: (crew: Crew, binding: CrewBinding) => void
  onHandOff?: () => void
  onEditInSettings?: () => void
}

/** Something outside the editor that changed with an edit, and is undone and redone with it. */
export type EditParticipant = {
  undo: () => void
  redo: () => void
  /** Its step can no longer be reached. */
  dispose?: () => void
}

/** The only way in which a host reads or changes its editor. */
export type ComposerInputHandle = {
  serializeSegments: () => PromptSegment[]
  serialize: () => string
  /** Unless `undoable`, undo cannot go back past it. */
  restoreFromSegments: (
    segments: readonly PromptSegment[],
    options?: { undoable?: boolean | EditParticipant },
  ) => void
  /** Whether the caret is on the first and on the last line as drawn. */
  caretLineEdges: () => { first: boolean; last: boolean }
  placeCaret: (edge: 'start' | 'end') => void
  focus: () => void
  /** Does not call `onTextChange`. */
  clear: () => void
  insertText: (text: string) => void
  insertSegments: (segments: readonly PromptSegment[], options?: { atEnd?: boolean; focus?: boolean }) => void
  previewVoiceTranscript: (text: string) => void
  commitVoiceTranscript: (text: string) => void
  clearVoiceTranscriptPreview: () => void
  insertSlashCommand: (command: SlashCommandEntry) => void
}
