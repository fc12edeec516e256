import { BrowserPanel } from './panel/BrowserPanel.tsx'
import { useBrowserSync } from './useBrowserSync.ts'

/** On a phone the browser has a page of its own. */
export function BrowserPhonePage() {
  useBrowserSync()
  return <BrowserPanel visible />
}
