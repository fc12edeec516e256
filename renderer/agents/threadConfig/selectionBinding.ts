import { findFamilyMember, listModelFamilies } from '../modelFamilies.ts'
import {
  type ModelFamily,
  ModelFamilySchema,
  type ProviderCapabilities,
} from '../../contracts/records/agents/capabilities.ts'
import {
  InertValuesSchema,
  type SelectionBinding,
  SelectionBindingSchema,
  SelectionOwnerSchema,
  type ThreadConfig,
} from '../../contracts/records/threads/threadConfig.ts'

/*
 * Some models have fixed settings: for a model that is always fast, the fast mode switch has no effect. A
 * selection binding stores the values of such settings. It is only valid while the agent, the model and these
 * values stay the same.
 */

/** The settings that may have no effect for a member of a model family. */
export const SELECTION_BINDING_AXES = ['effort', 'fast', 'thinking', 'contextSize'] as const
export type SelectionBindingAxis = (typeof SELECTION_BINDING_AXES)[number]

/** A model family as declared by an agent. */
export type ModelFamilyRelation = ModelFamily

export type SelectionBindingEdit =
  | { type: 'family-member-edit'; relation: ModelFamilyRelation }
  /** The user has selected a single model, and not a model family. */
  | { type: 'exact-model-edit' }
  /** The selection was moved to another agent or presentation mode. */
  | { type: 'owner-retarget' }
  | { type: 'independent-carrier-edit'; axes: readonly SelectionBindingAxis[] }
  /** The running session has reported that it applies these settings. */
  | { type: 'native-ack'; axes: readonly SelectionBindingAxis[] }
  | { type: 'unrelated-edit' }

export type SelectionBindingRefusal = 'unresolved-relation' | 'unresolved-member' | 'invalid-owner'

/** Thrown if an edit can't be applied. The caller must keep its configuration. */
export class SelectionBindingRefusalError extends Error {
  override name = 'SelectionBindingRefusalError'
  readonly reason: SelectionBindingRefusal

  constructor(reason: SelectionBindingRefusal, message: string) {
    super(message)
    this.reason = reason
  }
}

type Owner = SelectionBinding['owner']
type Selection = Partial<ThreadConfig>

/**
 * Returns the configuration after an edit. If some of the selected settings have no effect for the model,
 * also stores which ones (the binding).
 */
export function applySelectionBindingEdit<Config extends Selection>(edit: {
  previous: Selection
  next: Config
  owner: Owner
  event: SelectionBindingEdit
}): Config {
  const { selectionBinding: _old, ...rest } = edit.next
  const next = rest as Config
  const binding = bindingAfter({ ...edit, next })
  return binding ? { ...next, selectionBinding: binding } : next
}

function bindingAfter({
  previous,
  next,
  owner,
  event,
}: Parameters<typeof applySelectionBindingEdit>[0]): SelectionBinding | undefined {
  if (event.type === 'exact-model-edit' || event.type === 'owner-retarget') return undefined
  if (event.type === 'family-member-edit') {
    const family = projectFamilyRelation(event.relation)
    if (!findFamilyMember([family], next.model)) {
      const model = JSON.stringify(next.model)
      throw new SelectionBindingRefusalError(
        'unresolved-member',
        `Family event target ${model} does not resolve to a member of the validated relation`,
      )
    }
    return buildFamilyMemberBinding(family, next, owner)
  }
  const held = parseSelectionBinding(previous.selectionBinding)
  if (!held || !selectionBindingMatches(held, owner, previous)) return undefined
  const axes = event.type === 'unrelated-edit' ? [] : event.axes
  const inertValues = { ...held.inertValues }
  for (const axis of axes) delete inertValues[axis]
  const binding = { ...held, owner: { ...held.owner }, inertValues }
  const isHeld = InertValuesSchema.safeParse(inertValues).success
  return isHeld && selectionBindingMatches(binding, owner, next) ? binding : undefined
}

/**
 * Returns the family as the model pickers would show it if all its models were available. Throws if the
 * family is invalid.
 */
function projectFamilyRelation(relation: ModelFamilyRelation): ModelFamily {
  const declared = ModelFamilySchema.safeParse(relation)
  if (!declared.success) {
    throw new SelectionBindingRefusalError(
      'unresolved-relation',
      'Family event relation failed strict declaration validation',
    )
  }
  const capabilities = {
    models: declared.data.members.map(({ model }) => ({ id: model, label: model })),
    modelFamilies: [declared.data],
  } as ProviderCapabilities
  const [family] = listModelFamilies(capabilities)
  if (family) return family
  throw new SelectionBindingRefusalError(
    'unresolved-relation',
    'Family event relation is an intrinsically invalid graph under the shared family algorithm',
  )
}

/**
 * Returns a record of the selected settings that have no effect for this member of a model family, or
 * undefined if there are none.
 */
function buildFamilyMemberBinding(
  { redundantValues }: ModelFamily,
  selection: Selection,
  owner: Owner,
): SelectionBinding | undefined {
  const inertValues: SelectionBinding['inertValues'] = {}
  for (const axis of SELECTION_BINDING_AXES) {
    const value = selection[axis]
    const redundant: readonly unknown[] = redundantValues?.[axis] ?? []
    if (value !== undefined && redundant.includes(value)) Object.assign(inertValues, { [axis]: value })
  }
  const { agentKind, agentInstanceId, presentationMode } = checkOwner(owner)
  if (!InertValuesSchema.safeParse(inertValues).success) return undefined
  return {
    version: 1,
    kind: 'family-member',
    owner: { agentKind, ...(agentInstanceId && { agentInstanceId }), presentationMode },
    model: selection.model ?? '',
    inertValues,
  }
}

/**
 * Validates the agent and mode to which the selected settings belong. The fields must be the object's own,
 * and not inherited from its prototype.
 */
function checkOwner(owner: Owner): Owner {
  if (!hasOwnFields(owner)) {
    throw new SelectionBindingRefusalError('invalid-owner', 'Family event owner requires own fields')
  }
  const checked = SelectionOwnerSchema.safeParse(owner)
  if (checked.success) return checked.data
  throw new SelectionBindingRefusalError(
    'invalid-owner',
    'Family event owner does not satisfy the strict v1 owner shape',
  )
}

function hasOwnFields(owner: Owner): boolean {
  return (
    Object.hasOwn(owner, 'agentKind') &&
    Object.hasOwn(owner, 'presentationMode') &&
    (!('agentInstanceId' in owner) || Object.hasOwn(owner, 'agentInstanceId'))
  )
}

/**
 * Parses the stored record of which selected settings have no effect for a model of a family. It may come
 * from any client, so returns undefined unless it is completely valid.
 */
export function parseSelectionBinding(value: unknown): SelectionBinding | undefined {
  const parsed = SelectionBindingSchema.safeParse(value)
  if (!parsed.success) return undefined
  const { owner, inertValues } = value as SelectionBinding
  const holdsAbsent = [owner, inertValues].some((record: object) => Object.values(record).includes(undefined))
  return holdsAbsent ? undefined : parsed.data
}

export function selectionBindingMatches(
  binding: SelectionBinding,
  owner: Owner,
  selection: Selection,
): boolean {
  return (
    hasOwnFields(owner) &&
    binding.owner.agentKind === owner.agentKind &&
    binding.owner.presentationMode === owner.presentationMode &&
    binding.owner.agentInstanceId === owner.agentInstanceId &&
    Boolean(selection.model) &&
    binding.model === selection.model &&
    SELECTION_BINDING_AXES.every(
      (axis) => binding.inertValues[axis] === undefined || binding.inertValues[axis] === selection[axis],
    )
  )
}
