/*
 * Describes the appearance rows and decides when the two sidebar rows are offered. Their
 * conditions are functions that read the document's root element and the shared settings at the
 * time of the call.
 */
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { msg } from '../../../frame/text/t.ts'
import { defineRows } from '../defineRows.ts'

/**
 * Any value other than `on` counts as no, and so does a missing attribute.
 */
const hasNativeMaterial = () => document.documentElement.dataset.nativeMaterial === 'on'

/**
 * If translucency is on but the attribute isn't `on`, both sidebar rows are hidden. If
 * translucency is off, its row is offered in any case, while the frosting row still depends on the
 * attribute alone.
 */
export const APPEARANCE_ROWS = defineRows('appearance', {
  mode: {
    title: msg('Mode'),
    description: msg('Light, dark, or the same as your system.'),
    keywords: 'appearance night color scheme',
  },
  theme: {
    title: msg('Theme'),
    description: msg('Choose the colours, or make your own.'),
    keywords: 'preset palette custom import export',
  },
  guiChatFontSize: {
    title: msg('Chat font size'),
    description: msg('The size of messages in a thread.'),
    keywords: 'text zoom',
  },
  translucentSidebar: {
    title: msg('Translucent sidebar'),
    description: msg('Let the background show through the sidebar.'),
    keywords: 'glass blur',
    desktopOnly: true,
    // The window reports whether it supports translucency only while the setting is on. So always offer the
    // row while the setting is off.
    isOffered: () => hasNativeMaterial() || !useSharedSettingsStore.getState().sidebarTranslucency,
  },
  sidebarFrosting: {
    title: msg('Sidebar frosting'),
    keywords: 'glass tint opacity',
    desktopOnly: true,
    isOffered: hasNativeMaterial,
  },
})
