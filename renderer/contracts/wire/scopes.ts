export const SCOPES = [
  'session:read',
  'session:operate',
  'terminal:read',
  'terminal:operate',
  'requests:resolve',
  'projects:manage',
  'ports:forward',
] as const
export type Scope = (typeof SCOPES)[number]

export const SCOPE_PRESETS: Record<'operator' | 'viewer', readonly Scope[]> = {
  operator: SCOPES,
  viewer: ['session:read', 'terminal:read'],
}

/** The scopes that a client requests by default when it pairs. */
export const DEFAULT_PAIRING_SCOPES = SCOPE_PRESETS.operator

/** Returns the known scopes without duplicates, in a fixed order. Hosts may send others, in any order. */
export function normalizeScopes(value: unknown): Scope[] {
  return Array.isArray(value) ? SCOPES.filter((scope) => value.includes(scope)) : []
}
