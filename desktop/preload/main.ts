import { createHostObject } from './createHostObject.ts'
import type { PreloadValues } from './preloadValues.ts'

declare const preloadValues: PreloadValues

// This script runs in every frame. `location.origin` isn't enough, because sandboxed frames have ours, too.
if (window === top && self.origin === preloadValues.origin && location.pathname === '/') {
  Object.defineProperty(window, 'quorvaneHost', { value: createHostObject(preloadValues), enumerable: true })
}
