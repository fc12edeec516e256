import { createContext, useContext } from 'react'
import type { ProviderTranscriptHooks } from '../agents/transcript/providerTranscriptHooks.ts'
import type { ProjectLocation } from '../contracts/records/projects/location.ts'
import type { ImageReadiness } from '../runtime/images/imageReadiness.ts'
import type { OpenFileTarget } from '../threads/actions/panels/openProjectFileInEditor.ts'
import type { ImageRefResolver } from '../state/conversation/projection/displayImages.ts'

/** Turns the image references in an agent's output into addresses that can be displayed. */
export type ItemImageContext = {
  /** The folder that relative image paths start from. */
  markdownImageRoot?: string
  remoteImageRefUrl?: ImageRefResolver
  remoteImageReadiness?: ImageReadiness
  /**
   * Converts the `quorvane-local:` address of a file to one that can be displayed. Returns an empty string if
   * there is no such address yet.
   */
  remoteLocalImageUrl?: (url: string) => string
  markdownLocalImageReadiness?: { readiness: ImageReadiness; pathForUrl: (url: string) => string | undefined }
}

/** Opens the files and folders that a conversation mentions. */
export type ChatPaneFileActions = {
  projectLocation?: ProjectLocation
  /**
   * The names of the files and folders in the project's root folder. They help to tell relative paths from
   * prose.
   */
  projectRootNames?: ReadonlySet<string>
  /**
   * Opens a file of the project. Rejects if a name without a folder matches no file, and the caller must then
   * tell the user. If the file can't be opened, this function shows the error itself.
   */
  openProjectRelativePath?: (path: string, line?: number | OpenFileTarget) => Promise<void> | void
  revealProjectFolderInTree?: (path: string) => void
  showProjectEntryInExplorer?: (path: string) => void
}

/**
 * What a view passes to the rows of its conversation. A function is missing if the view doesn't support the
 * action.
 */
export type ItemContext = ItemImageContext &
  ChatPaneFileActions &
  Pick<ProviderTranscriptHooks, 'formatTranscriptMarkdown' | 'splitHtmlVisualFileReferences'> & {
    threadId?: string
    /** Where local media are read. Also set in the home project, where `projectLocation` is missing. */
    mediaLocation?: ProjectLocation
    markdownImageRoots?: readonly string[]
    openThread?: (threadId: string) => void
    /**
     * Called when a row changes its own height, so that a conversation that is scrolled to its end stays
     * there.
     */
    onContentHeightChange?: () => void
    isThreadOpenSettling?: () => boolean
    registerVirtualScrollToBottom?: (scrollToEnd: (() => void) | null) => void
  }

/**
 * Returns the folder in which the host looks for the files that a conversation mentions. In the home project, this
 * is the user's home folder.
 */
export const mentionedFilesLocation = ({ projectLocation, mediaLocation }: ItemContext) =>
  projectLocation ?? mediaLocation

export const ItemMarkdownContext = createContext<ItemContext | undefined>(undefined)

export const useItemMarkdownContext = () => useContext(ItemMarkdownContext)
