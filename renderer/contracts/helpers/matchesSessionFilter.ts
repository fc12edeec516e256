import type { ImportableSession } from '../procedures/groups/sessionImport.ts'

/**
 * The host filters its list of sessions with this function, and so does the client with its cached list until
 * the host answers.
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
