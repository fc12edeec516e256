import { useKeyboardOffset } from '../shell/phone/useKeyboardOffset.ts'
import { BrowserPanel } from './panel/BrowserPanel.tsx'
import { useBrowserSync } from './useBrowserSync.ts'

/**
 * The browser's full-screen page on a phone. It ends above the keyboard, so that the user sees the field in
 * which they type.
 */
export function BrowserPhonePage() {
  useBrowserSync()
  const { liftOffset } = useKeyboardOffset()
  return (
    <div className="h-full" style={{ paddingBottom: liftOffset }}>
      <BrowserPanel visible />
    </div>
  )
}
