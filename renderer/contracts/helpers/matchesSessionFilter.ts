import type { ImportableSession } from '../procedures/groups/sessionImport.ts'

/** The host narrows its list by this, and the client what it has while the host's answer is on its way. */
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
