/*
 * Runs user agents through `detectClientPlatform`, including ones that match several of its
 * checks. The Windows Phone row also contains "Android", so it passes only while Windows is tested
 * first. The Macintosh rows differ only in touch points.
 */
import { expect, it } from 'vitest'
import { detectClientPlatform } from './platform.ts'

it.each([
  ['Mozilla/5.0 (Windows Phone 10.0; Android 6.0.1)', {}, 'windows'],
  ['Mozilla/5.0 (Linux; Android 15; Pixel 9)', {}, 'android'],
  ['Mozilla/5.0 (iPhone; CPU iPhone OS 18_0 like Mac OS X)', {}, 'ios'],
  ['Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7)', { platform: 'MacIntel', maxTouchPoints: 5 }, 'ios'],
  ['Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7)', { platform: 'MacIntel', maxTouchPoints: 0 }, 'macos'],
  ['Mozilla/5.0 (X11; Linux x86_64)', {}, 'web'],
])('detects the platform of %s with %j as %s', (userAgent, traits, platform) => {
  expect(detectClientPlatform({ userAgent, ...traits })).toBe(platform)
})
