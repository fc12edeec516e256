import { createContext, useContext } from 'react'
import type { ProviderTranscriptHooks } from '../agents/transcript/providerTranscriptHooks.ts'
import type { ProjectLocation } from '../contracts/records/projects/location.ts'
import type { ImageReadiness } from '../runtime/images/imageReadiness.ts'
import type { OpenFileTarget } from '../threads/actions/panels/openProjectFileInEditor.ts'
import type { ImageRefResolver } from '../state/conversation/projection/displayImages.ts'

/** How the image references in an agent's output become addresses that can be shown. */
export type ItemImageContext = {
  /** The folder against which relative image paths resolve. */
  markdownImageRoot?: string
  remoteImageRefUrl?: ImageRefResolver
  remoteImageReadiness?: ImageReadiness
  /** From a local-content address to one that can be shown; empty while there is none. */
  remoteLocalImageUrl?: (url: string) => string
  markdownLocalImageReadiness?: { readiness: ImageReadiness; pathForUrl: (url: string) => string | undefined }
}

/** Where the paths in a conversation lead. */
export type ChatPaneFileActions = {
  projectLocation?: ProjectLocation
  /** The names at the top of the project. A relative path starts with one of them. */
  projectRootNames?: ReadonlySet<string>
  /** Rejects when there is no such file; the caller tells the user. */
  openProjectRelativePath?: (path: string, line?: number | OpenFileTarget) => Promise<void> | void
  revealProjectFolderInTree?: (path: string) => void
  showProjectEntryInExplorer?: (path: string) => void
}

/** What rows know of the conversation they stand in. Whoever shows a timeline fills in what it knows. */
export type ItemContext = ItemImageContext &
  ChatPaneFileActions &
  Pick<ProviderTranscriptHooks, 'formatTranscriptMarkdown' | 'splitHtmlVisualFileReferences'> & {
    threadId?: string
    /** Where local media are read, when that is not `projectLocation`. */
    mediaLocation?: ProjectLocation
    markdownImageRoots?: readonly string[]
    openThread?: (threadId: string) => void
    /** A row has grown or shrunk by itself: a view that follows the end stays there. */
    onContentHeightChange?: () => void
    isThreadOpenSettling?: () => boolean
    registerVirtualScrollToBottom?: (scrollToEnd: (() => void) | null) => void
  }

export const ItemMarkdownContext = createContext<ItemContext | undefined>(undefined)

export const useItemMarkdownContext = () => useContext(ItemMarkdownContext)
