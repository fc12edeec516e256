import { useKeyboardOffset } from '../shell/phone/useKeyboardOffset.ts'
import { BrowserPanel } from './panel/BrowserPanel.tsx'
import { useBrowserSync } from './useBrowserSync.ts'

/** On a phone the browser has a page of its own. It ends above the keyboard, or one would write into fields unseen. */
export function BrowserPhonePage() {
  useBrowserSync()
  const { liftOffset } = useKeyboardOffset()
  return (
    <div className="h-full" style={{ paddingBottom: liftOffset }}>
      <BrowserPanel visible />
    </div>
  )
}
