import { type DraftContent, mergeDraftContent } from '../../state/drafts/draftContent.ts'

/** A composer that is open for a project's next thread: what it holds may not be stored yet. */
export interface ProjectDraftSource {
  read: () => DraftContent | undefined
  /** The project turned out to be another one, which takes over the draft. */
  transfer: () => void
  restore: (content: DraftContent) => void
}

const sources = new Map<string, Set<ProjectDraftSource>>()

export function registerProjectDraftSource(projectKey: string, source: ProjectDraftSource): () => void {
  const registered = sources.get(projectKey) ?? new Set()
  sources.set(projectKey, registered.add(source))
  return () => {
    registered.delete(source)
    if (registered.size === 0 && sources.get(projectKey) === registered) sources.delete(projectKey)
  }
}

/** Reads what the composers that are open now hold, as long as they stay open. */
export function readProjectDraftSources(projectKey: string): { read: () => DraftContent | undefined } {
  const present = projectDraftSources(projectKey)
  return {
    read: () => {
      const contents = present.flatMap((source) =>
        sources.get(projectKey)?.has(source) ? (source.read() ?? []) : [],
      )
      return contents.length > 0 ? contents.reduce(mergeDraftContent) : undefined
    },
  }
}

export function projectDraftSources(projectKey: string): ProjectDraftSource[] {
  return [...(sources.get(projectKey) ?? [])]
}
