/*
 * Picks the React root that fits the window the code runs in and imports just that module, so that
 * a window needn't load the roots of the other kinds.
 */
import type { ComponentType } from 'react'
import { readBridge } from '../../runtime/bridge.ts'
import { isChatSidebarSurface } from '../../runtime/hostObjects.ts'

/** Returns the root component for this kind of window. Each is a separate module, loaded on demand. */
export async function loadWindowRoot(): Promise<ComponentType> {
  // Tested before `windowKind`, so the chat sidebar gets its own root whatever the bridge reports.
  if (isChatSidebarSurface()) return (await import('../chatSidebar/ChatSidebarApp.tsx')).ChatSidebarApp
  switch (readBridge()?.windowKind) {
    case 'quickComposer':
      return (await import('../../composer/quick/QuickComposerWindowRoot.tsx')).App
    case 'sideChat':
      return (await import('../../thread-pane/side-chat/SideChatWindowApp.tsx')).SideChatWindowApp
    case 'thread':
      return (await import('../../thread-pane/windows/ThreadWindowApp.tsx')).ThreadWindowApp
    case 'browser':
      return (await import('../../browser/BrowserExtractWindowApp.tsx')).BrowserExtractWindowApp
    // Also reached without a bridge, because `windowKind` is then undefined.
    default:
      return (await import('./MainWindowApp.tsx')).MainWindowApp
  }
}
