/*
 * Decides whether two thread configurations hold the same settings, by value and not by object
 * identity. Simple members are compared directly, while the model binding, the crew and the
 * overrides go to helpers that suit their shapes. In the compared settings, absent differs from
 * empty or false, but an absent crew equals null.
 */
import { canonicalJson } from '../../helpers/canonicalJson.ts'
import type { CrewMember, OverrideMap, SelectionBinding, ThreadConfig } from './threadConfig.ts'

/**
 * Compares all settings that the user chooses. `importedFrom` and `freeEdits` aren't among them, so they are
 * ignored.
 */
export function threadConfigsEqual(a?: ThreadConfig, b?: ThreadConfig): boolean {
  if (a === b) return true
  if (!a || !b) return false
  return (
    plainMembers.every((member) => a[member] === b[member]) &&
    selectionBindingsEqual(a.selectionBinding, b.selectionBinding) &&
    crewBindingsEqual(a.crew, b.crew) &&
    overrideMapsEqual(a.mcpServerOverrides, b.mcpServerOverrides) &&
    overrideMapsEqual(a.pluginOverrides, b.pluginOverrides) &&
    a.executionEnvironment?.kind === b.executionEnvironment?.kind &&
    a.executionEnvironment?.distro === b.executionEnvironment?.distro
  )
}

/**
 * Their values are strings or booleans, so `===` is enough. `satisfies` rejects names that
 * `ThreadConfig` lacks, but doesn't report omissions: a new setting is ignored until it is
 * compared here or in `threadConfigsEqual`.
 */
const plainMembers = [
  'model',
  'effort',
  'contextSize',
  'fast',
  'thinking',
  'workflows',
  'mode',
  'approvalPolicy',
  'approvalsReviewer',
  'sandboxMode',
  'browserMcp',
  'crossagentMcp',
  'computerUse',
  'chromeMcp',
] as const satisfies (keyof ThreadConfig)[]

/** Null and absent both mean that no crew works in the thread. */
export function crewBindingsEqual(a?: CrewMember, b?: CrewMember): boolean {
  // Comparing the whole value as text also covers a crew in a newer format, whose members this
  // client can't list.
  return canonicalJson(a ?? null) === canonicalJson(b ?? null)
}

export function selectionBindingsEqual(a?: SelectionBinding, b?: SelectionBinding): boolean {
  if (a === b) return true
  if (!a || !b) return false
  return (
    a.version === b.version &&
    a.kind === b.kind &&
    a.model === b.model &&
    a.owner.agentKind === b.owner.agentKind &&
    a.owner.presentationMode === b.owner.presentationMode &&
    a.owner.agentInstanceId === b.owner.agentInstanceId &&
    (['effort', 'fast', 'thinking', 'contextSize'] as const).every(
      (axis) => a.inertValues[axis] === b.inertValues[axis],
    )
  )
}

export function overrideMapsEqual(a?: OverrideMap, b?: OverrideMap): boolean {
  if (a === b) return true
  if (!a || !b) return false
  const keys = Object.keys(a)
  // Without the count, `{ a: true }` would equal `{ a: true, c: true }`, since only the keys of
  // `a` are looked up.
  return keys.length === Object.keys(b).length && keys.every((key) => a[key] === b[key])
}
