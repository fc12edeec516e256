import { dismissSidePanel } from '../shell/layout/dismissSidePanel.ts'

/** Puts away the side panel that floats over the main area in a narrow window, and the editor with it. Tells if there was one. */
export function uncoverEditor(): boolean {
  const isCovered = document.querySelector('[data-quorvane-panel][data-overlay][data-shown]') !== null
  if (isCovered) dismissSidePanel()
  return isCovered
}
