/*
 * Declares the screens whose code is split from the start bundle, and preloads many of them in the
 * background. Each one wraps a dynamic import, which runs on the first render or on `preload`,
 * whichever comes first. Two queues, one per layout, list the preloads in order of need, together
 * with a few steps that warm up other things. `preloadDeferredFeatures` starts the queue for a
 * layout and returns the function that stops it.
 */
import { isBrowserHost } from '../../runtime/clientRuntime.ts'
import { createDeferredComponent } from './createDeferredComponent.tsx'
import { preloadBridge } from '../../remote/browserClient/preloadBridge.ts'
import { createPreloadQueue } from './createPreloadQueue.ts'
import { openRecentHistoryCache } from '../../threads/history/recentHistoryCache.ts'

/* The heavy screens, which no window loads at start. Render them inside a `Suspense`. */

export const DeferredThreadPaneContainer = createDeferredComponent(() =>
  import('../../thread-pane/pane/ThreadPaneContainer.tsx').then(
    ({ ThreadPaneContainer }) => ThreadPaneContainer,
  ),
)
/**
 * The import resolves to a module, but `createDeferredComponent` needs the component itself, so
 * each loader here picks out the named export.
 */
export const DeferredDraftViewHost = createDeferredComponent(() =>
  import('../panes/DraftViewHost.tsx').then(({ DraftViewHost }) => DraftViewHost),
)
/**
 * In neither queue below. Unless something else calls its `preload`, its code is fetched on first
 * render, and the `Suspense` fallback shows meanwhile.
 */
export const DeferredMobileHomeDraft = createDeferredComponent(() =>
  import('../../sidebar/phone/MobileHomeDraft.tsx').then(({ MobileHomeDraft }) => MobileHomeDraft),
)
export const DeferredPaneDragDrop = createDeferredComponent(() =>
  import('../drag/PaneDragDrop.tsx').then(({ PaneDragDrop }) => PaneDragDrop),
)
export const DeferredListSorting = createDeferredComponent(() =>
  import('../drag/ListSorting.tsx').then(({ ListSorting }) => ListSorting),
)
/**
 * Only the desktop queue preloads this. In the compact layout, the first use may have to wait for
 * the code.
 */
export const DeferredLiveLightbox = createDeferredComponent(() =>
  import('../../timeline/media/lightbox/LiveLightbox.tsx').then(({ LiveLightbox }) => LiveLightbox),
)
export const DeferredThreadTerminalHost = createDeferredComponent(() =>
  import('../../thread-pane/pane/ThreadTerminalHost.tsx').then(
    ({ ThreadTerminalHost }) => ThreadTerminalHost,
  ),
)
export const DeferredFeedbackDialog = createDeferredComponent(() =>
  import('../feedback/FeedbackDialog.tsx').then(({ FeedbackDialog }) => FeedbackDialog),
)
export const DeferredThreadForkDialog = createDeferredComponent(() =>
  import('../../threads/actions/ThreadForkDialog.tsx').then(({ ThreadForkDialog }) => ThreadForkDialog),
)
export const DeferredMoveThreadDialog = createDeferredComponent(() =>
  import('../../threads/transfer/MoveThreadDialog.tsx').then(({ MoveThreadDialog }) => MoveThreadDialog),
)
/**
 * Also in neither queue, so the first render normally starts the download.
 */
export const DeferredDeviceWorkspace = createDeferredComponent(() =>
  import('../../browser/DeviceWorkspace.tsx').then(({ DeviceWorkspace }) => DeviceWorkspace),
)
export const DeferredPairingScreen = createDeferredComponent(() =>
  import('../pairing/PairingScreen.tsx').then(({ PairingScreen }) => PairingScreen),
)
export const DeferredSidebarUsageRail = createDeferredComponent(() =>
  import('../../usage/rail/SidebarUsageRail.tsx').then(({ SidebarUsageRail }) => SidebarUsageRail),
)
export const DeferredCommandPalette = createDeferredComponent(() =>
  import('../palette/CommandPaletteBody.tsx').then(({ CommandPaletteBody }) => CommandPaletteBody),
)
/**
 * Comes right after the thread pane in both queues.
 */
export const DeferredItemMarkdownInner = createDeferredComponent(() =>
  import('../../timeline/markdown/ItemMarkdownInner.tsx').then(({ ItemMarkdownInner }) => ItemMarkdownInner),
)
export const DeferredSettingsOverlay = createDeferredComponent(() =>
  import('../../settings/overlay/SettingsOverlay.tsx').then(({ SettingsOverlay }) => SettingsOverlay),
)
export const DeferredProjectSettingsOverlay = createDeferredComponent(() =>
  import('../../settings/project/ProjectSettingsOverlay.tsx').then(
    ({ ProjectSettingsOverlay }) => ProjectSettingsOverlay,
  ),
)
export const DeferredCreateProjectModal = createDeferredComponent(() =>
  import('../../projects/dialogs/CreateProjectModal.tsx').then(
    ({ CreateProjectModal }) => CreateProjectModal,
  ),
)
export const DeferredCloneProjectModal = createDeferredComponent(() =>
  import('../../projects/dialogs/CloneProjectModal.tsx').then(({ CloneProjectModal }) => CloneProjectModal),
)
export const DeferredAskedFolderPicker = createDeferredComponent(() =>
  import('../../projects/dialogs/AskedFolderPicker.tsx').then(({ AskedFolderPicker }) => AskedFolderPicker),
)

export const DeferredAddRemoteFolderModal = createDeferredComponent(() =>
  import('../../projects/dialogs/AddRemoteFolderModal.tsx').then(
    ({ AddRemoteFolderModal }) => AddRemoteFolderModal,
  ),
)
export const DeferredProjectAuxiliaryPanel = createDeferredComponent(() =>
  import('../../files/ProjectAuxiliaryPanel.tsx').then(({ ProjectAuxiliaryPanel }) => ProjectAuxiliaryPanel),
)
/**
 * The only screen that the compact queue has and the desktop queue lacks.
 */
export const DeferredMobileWorkspacePage = createDeferredComponent(() =>
  import('../phone/MobileWorkspacePage.tsx').then(({ MobileWorkspacePage }) => MobileWorkspacePage),
)
export const DeferredDevTerminalPanel = createDeferredComponent(() =>
  import('../../terminal/DevTerminalPanel.tsx').then(({ DevTerminalPanel }) => DevTerminalPanel),
)
export const DeferredBrowserHost = createDeferredComponent(() =>
  import('../../browser/BrowserHost.tsx').then(({ BrowserHost }) => BrowserHost),
)
export const DeferredLoginTerminalOverlay = createDeferredComponent(() =>
  import('../../terminal/LoginTerminalOverlay.tsx').then(({ LoginTerminalOverlay }) => LoginTerminalOverlay),
)
/**
 * Not in a queue, unlike `DeferredDevTerminalPanel`, so it loads when it is first rendered.
 */
export const DeferredGlobalTerminalPanel = createDeferredComponent(() =>
  import('../../terminal/GlobalTerminalPanel.tsx').then(({ GlobalTerminalPanel }) => GlobalTerminalPanel),
)
export const DeferredFileEditorPanel = createDeferredComponent(() =>
  import('../../files/FileEditorPanel.tsx').then(({ FileEditorPanel }) => FileEditorPanel),
)
export const DeferredFileEditorOverlay = createDeferredComponent(() =>
  import('../../files/FileEditorOverlay.tsx').then(({ FileEditorOverlay }) => FileEditorOverlay),
)
export const DeferredGitReviewPanel = createDeferredComponent(() =>
  import('../../git/GitReviewPanel.tsx').then(({ GitReviewPanel }) => GitReviewPanel),
)
export const DeferredGitReviewOverlay = createDeferredComponent(() =>
  import('../../git/GitReviewOverlay.tsx').then(({ GitReviewOverlay }) => GitReviewOverlay),
)
export const DeferredPullRequestsOverlay = createDeferredComponent(() =>
  import('../../forge/pull-requests/overlay/PullRequestsOverlay.tsx').then(
    ({ PullRequestsOverlay }) => PullRequestsOverlay,
  ),
)
export const DeferredGitHubActionsView = createDeferredComponent(() =>
  import('../../forge/ci/GitHubActionsView.tsx').then(({ GitHubActionsView }) => GitHubActionsView),
)
export const DeferredInlineDiffView = createDeferredComponent(() =>
  import('../../git/InlineDiffView.tsx').then(({ InlineDiffView }) => InlineDiffView),
)

/** Prepares the fonts and glyphs of terminals, which take the longest. */
async function warmTerminal() {
  // This kind of window skips the warm-up. The step still counts as done, and the queue moves on
  // to the next one.
  if (document.documentElement.dataset.windowKind === 'quickComposer') return
  // Imported here rather than at the top, so that the terminal code stays out of the start bundle.
  const { prewarmTerminalSurface } = await import('../../terminal/prewarmTerminalSurface.ts')
  // Awaited so that the queue sees the step as running until the warm-up ends, and doesn't start
  // the next one alongside it.
  await prewarmTerminalSurface()
}

/**
 * Does nothing outside a browser host, where the step finishes at once.
 */
async function warmBridge() {
  if (isBrowserHost()) await preloadBridge()
}

/**
 * Both queues are created once, when this module loads, but nothing runs until one is started.
 * Each keeps its own position: if the desktop queue is cancelled after four steps, the compact
 * queue still begins with its first. Screens in both lists aren't loaded twice, because `preload`
 * returns the promise it already has. `warmBridge` and `openRecentHistoryCache` are called once by
 * each queue, so they have to cope with a second call. The order of a list is the order of
 * loading, so put new screens where their need arises.
 */
const startQueue = {
  desktop: createPreloadQueue([
    warmBridge,
    DeferredThreadPaneContainer.preload,
    DeferredItemMarkdownInner.preload,
    openRecentHistoryCache,
    DeferredDraftViewHost.preload,
    warmTerminal,
    DeferredDevTerminalPanel.preload,
    DeferredProjectAuxiliaryPanel.preload,
    DeferredCommandPalette.preload,
    DeferredLiveLightbox.preload,
    DeferredSettingsOverlay.preload,
    DeferredCreateProjectModal.preload,
    DeferredCloneProjectModal.preload,
    DeferredAddRemoteFolderModal.preload,
    DeferredAskedFolderPicker.preload,
    DeferredProjectSettingsOverlay.preload,
    DeferredBrowserHost.preload,
    DeferredLoginTerminalOverlay.preload,
    DeferredFileEditorPanel.preload,
    DeferredFileEditorOverlay.preload,
    DeferredGitReviewPanel.preload,
    DeferredGitReviewOverlay.preload,
    DeferredPullRequestsOverlay.preload,
    DeferredGitHubActionsView.preload,
    DeferredInlineDiffView.preload,
  ]),
  compact: createPreloadQueue([
    warmBridge,
    DeferredThreadPaneContainer.preload,
    DeferredItemMarkdownInner.preload,
    openRecentHistoryCache,
    DeferredDraftViewHost.preload,
    DeferredMobileWorkspacePage.preload,
    DeferredSettingsOverlay.preload,
    DeferredProjectSettingsOverlay.preload,
    DeferredGitReviewPanel.preload,
    DeferredGitReviewOverlay.preload,
    DeferredPullRequestsOverlay.preload,
    DeferredGitHubActionsView.preload,
    DeferredInlineDiffView.preload,
  ]),
}

/**
 * Loads the code of the heavy screens in advance, in the order in which the layout needs them. Returns a
 * cancel function.
 */
export function preloadDeferredFeatures(layout: 'desktop' | 'compact' = 'desktop'): () => void {
  // A browser host gets the code over the network, so there the queue pauses while offline.
  // Cancelling doesn't interrupt a step that is already running, but no further one starts. While
  // a queue is running, another call for the same layout returns a function that does nothing, so
  // only the first caller can cancel. When the layout changes, cancel the old run first, or both
  // queues load side by side.
  return startQueue[layout]({ requiresOnline: isBrowserHost() })
}
