import { createHostObject } from './createHostObject.ts'
import type { PreloadValues } from './preloadValues.ts'

declare const preloadValues: PreloadValues

// This script runs in every frame, but only the client's own page may control the desktop shell.
// `location.origin` can't tell the frames apart, because it is the same even in sandboxed frames.
if (window === top && self.origin === preloadValues.origin && location.pathname === '/') {
  Object.defineProperty(window, 'quorvaneHost', { value: createHostObject(preloadValues), enumerable: true })
}
