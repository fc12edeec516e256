import type { ImportableSession } from '../procedures/groups/sessionImport.ts'

/**
 * Whether a session matches the filter. The host filters its list with this function. The client uses it for
 * its cached list until the host has answered.
 */
export function matchesSessionFilter(
  session: ImportableSession,
  { agentKind, cwd, query = '' }: Partial<Record<'agentKind' | 'cwd' | 'query', string | undefined>>,
): boolean {
  if ((agentKind && agentKind !== session.agentKind) || (cwd && cwd !== session.cwd)) return false
  const text = [session.title, session.preview, session.cwd, session.providerSessionId]
    .join('\n')
    .toLowerCase()
  return query
    .toLowerCase()
    .split(/\s+/)
    .every((word) => text.includes(word))
}
