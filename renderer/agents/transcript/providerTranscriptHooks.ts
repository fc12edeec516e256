import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { readBridge } from '../../runtime/bridge.ts'
import { lookupByProviderKind } from '../lookupByProviderKind.ts'
import { formatBackgroundTaskNotices } from './formatBackgroundTaskNotices.ts'
import { formatCodexFileCitations } from './formatCodexFileCitations.ts'
import { type HtmlVisualFileSegment, splitHtmlVisualFileReferences } from './splitHtmlVisualFileReferences.ts'

type SessionPlace = { projectLocation: ProjectLocation; sessionId?: string; homeDir?: string }

/** How an agent's messages differ from plain markdown. Apart from the manifest, which must load without a parser. */
export type ProviderTranscriptHooks = {
  formatTranscriptMarkdown?: (markdown: string) => string
  splitHtmlVisualFileReferences?: (text: string) => HtmlVisualFileSegment[]
  /** Further folders in which the relative paths of images are looked for. */
  resolveMarkdownImageRoots?: (place: SessionPlace) => string[] | undefined
}

const hooks = new Map<string, ProviderTranscriptHooks>([
  ['antigravity', { formatTranscriptMarkdown: formatBackgroundTaskNotices }],
  ['codex', { formatTranscriptMarkdown: formatCodexFileCitations, splitHtmlVisualFileReferences }],
  ['grok', { resolveMarkdownImageRoots: grokSessionDirectory }],
])

/** Known of this machine only. */
export function homeDirOf({ remoteServerId }: { remoteServerId?: string }): string | undefined {
  return remoteServerId ? undefined : readBridge()?.homeDir
}

export function getProviderTranscriptHooks(kind: string): ProviderTranscriptHooks | undefined {
  return lookupByProviderKind(hooks, kind)
}

function grokSessionDirectory({ projectLocation, sessionId, homeDir }: SessionPlace): string[] | undefined {
  if (projectLocation.kind === 'wsl') return undefined
  const [home, project, session] = [homeDir?.trim(), projectLocation.path.trim(), sessionId?.trim()]
  if (!home || !project || !session) return undefined
  const segments = [home.replace(/[/\\]+$/, ''), '.grok', 'sessions', encodeURIComponent(project), session]
  return [segments.join(home.includes('\\') ? '\\' : '/')]
}
