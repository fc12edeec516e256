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

/** What a client asks for when it pairs without a wish of its own. */
export const DEFAULT_PAIRING_SCOPES = SCOPE_PRESETS.operator

/** Known scopes only, each once, in our order: hosts may send others and in any order. */
export function normalizeScopes(value: unknown): Scope[] {
  return Array.isArray(value) ? SCOPES.filter((scope) => value.includes(scope)) : []
}
