/*
 * Builds the panel store as soon as the module loads: the stored layout fills the initial state,
 * and both sets of actions write through the same `set`. Anything that replaces `localStorage`
 * must therefore run before the first import.
 */
import { create } from 'zustand'
import { mirrorStoreToLocalStorage } from './mirrorStoreToLocalStorage.ts'
import { quiet } from '../app/quiet.ts'
import { createPanelActions, type PanelActions } from './panelActions.ts'
import { createPanelLayoutSelector, PANEL_LAYOUT_KEY, readPanelLayout } from './panelLayoutRecord.ts'
import { initialPanelState, type PanelState } from './panelState.ts'
import { createSettingsActions, type SettingsActions } from './settingsActions.ts'

export type PanelStoreState = PanelState & PanelActions & SettingsActions

/** This module must not import the application store, which imports this one to open panels. */
export const usePanelStore = create<PanelStoreState>()(
  quiet((set, get) => ({
    ...initialPanelState(readPanelLayout()),
    ...createPanelActions(set, get),
    ...createSettingsActions(set),
  })),
)

// Only the selected layout is stored, so opening the usage panel writes nothing.
mirrorStoreToLocalStorage(usePanelStore, PANEL_LAYOUT_KEY, createPanelLayoutSelector())
