import { createHostObject } from './createHostObject.ts'
import type { PreloadValues } from './preloadValues.ts'

declare const preloadValues: PreloadValues

// This runs in every frame. `location.origin` would not do: in a sandboxed frame it is still ours.
if (window === top && self.origin === preloadValues.origin && location.pathname === '/') {
  Object.defineProperty(window, 'quorvaneHost', { value: createHostObject(preloadValues), enumerable: true })
}
