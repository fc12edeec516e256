import { createHostObject } from './createHostObject.ts'
import type { PreloadValues } from './preloadValues.ts'

declare const preloadValues: PreloadValues

// This script runs in every frame, but only the client's own page may control the desktop shell. Check
// `self.origin`, because in a sandboxed frame, `location.origin` is the same as in the client's page.
if (window === top && self.origin === preloadValues.origin && location.pathname === '/') {
  Object.defineProperty(window, 'quorvaneHost', { value: createHostObject(preloadValues), enumerable: true })
}
