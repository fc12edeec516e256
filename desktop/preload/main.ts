import { createHostObject } from './createHostObject.ts'
import type { PreloadValues } from './preloadValues.ts'

declare const preloadValues: PreloadValues

// Only continue in the client's own page: this script runs in every frame, and even sandboxed frames have the
// client's `location.origin`.
if (window === top && self.origin === preloadValues.origin && location.pathname === '/') {
  Object.defineProperty(window, 'quorvaneHost', { value: createHostObject(preloadValues), enumerable: true })
}
