/*
 * Checks how requests change the navigation state and which screens the back button then passes
 * through. Most states are built with `startNavigation` and `applyRequest`, then followed to the
 * end by calling `stepBack` repeatedly. Other tests cover the separate machine selections and
 * unknown sections.
 */
import { expect, it } from 'vitest'
import { applyRequest, type SettingsNavigation, startNavigation, stepBack } from './settingsNavigation.ts'

const request = (section: string | null, machineId: string | null = null) => ({
  section,
  anchor: null,
  machineId,
})

/** Lists the screens that the back button passes through until the settings close. */
function wayBack(state: SettingsNavigation): string[] {
  // Recurses until `stepBack` returns undefined. A page is listed by its section, a list by its
  // screen name, and the starting screen is left out.
  const before = stepBack(state)
  return before ? [before.screen === 'detail' ? before.section : before.screen, ...wayBack(before)] : []
}

const plain = startNavigation(request(null))
/**
 * Opened directly at a section, so its back target is `main` and `wasOpenedAtSection` is true.
 */
const atAudio = startNavigation(request('audio'))

// The first request after `atAudio` still inherits `main` as its back target, but clears
// `wasOpenedAtSection`. The second therefore gets the list of its own section: `git` leads back to
// `desktop`, then to `root`.
it.each<[string, SettingsNavigation, string[]]>([
  ['a section that was opened directly', atAudio, []],
  [
    'the first page requested after a section that was opened directly',
    applyRequest(atAudio, request('git')),
    [],
  ],
  [
    'the second page requested after a section that was opened directly',
    applyRequest(applyRequest(atAudio, request('audio')), request('git')),
    ['desktop', 'root'],
  ],
  [
    'a page of this device that was requested while the settings were open',
    applyRequest(plain, request('audio')),
    ['root'],
  ],
  [
    'a page that was opened through its lists before a reload',
    startNavigation({ ...request('git'), level: 2 }),
    ['desktop', 'root'],
  ],
  ['a list that was opened before a reload', startNavigation({ ...request(null), level: 1 }), ['root']],
  [
    "a desktop's list that was opened from the connections",
    { ...plain, screen: 'desktop', desktopOrigin: 'connections' },
    ['remoteServers'],
  ],
])('going back leads through the screens $2, starting at %s', (_name, state, screens) => {
  expect(wayBack(state)).toEqual(screens)
})

it('remembers the machine of the crews page separately from that of the other pages', () => {
  // The machine is stored after the section has changed, so "cellar" goes to the crews and "attic"
  // stays in place.
  const state = applyRequest(startNavigation(request('git', 'attic')), request('crews', 'cellar'))
  expect(state).toMatchObject({ hostMachineId: 'attic', crewsMachineId: 'cellar' })
})

it.each([null, 'gone', 'constructor'])(
  'stays on the current page when asked for the unknown section %j',
  (section) => {
    // `toBe` requires the very same object, since `startNavigation` compares by identity to detect
    // that a request opened nothing.
    expect(applyRequest(atAudio, request(section))).toBe(atAudio)
  },
)
