import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { readBridge } from '../../runtime/bridge.ts'
import { lookupByProviderKind } from '../lookupByProviderKind.ts'
import { formatBackgroundTaskNotices } from './formatBackgroundTaskNotices.ts'
import { formatCodexFileCitations } from './formatCodexFileCitations.ts'
import { type HtmlVisualFileSegment, splitHtmlVisualFileReferences } from './splitHtmlVisualFileReferences.ts'

type SessionPlace = { projectLocation: ProjectLocation; sessionId?: string; homeDir?: string }

/**
 * How an agent's messages differ from normal Markdown. Separate from `ProviderManifest`, which is loaded
 * without a Markdown parser.
 */
export type ProviderTranscriptHooks = {
  formatTranscriptMarkdown?: (markdown: string) => string
  splitHtmlVisualFileReferences?: (text: string) => HtmlVisualFileSegment[]
  /** Returns additional folders in which to look for images with a relative path. */
  resolveMarkdownImageRoots?: (place: SessionPlace) => string[] | undefined
}

const hooks = new Map<string, ProviderTranscriptHooks>([
  ['antigravity', { formatTranscriptMarkdown: formatBackgroundTaskNotices }],
  ['codex', { formatTranscriptMarkdown: formatCodexFileCitations, splitHtmlVisualFileReferences }],
  ['grok', { resolveMarkdownImageRoots: grokSessionDirectory }],
])

/** Undefined for remote hosts, whose home folder isn't known here. */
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
