/*
 * Checks that machine keys survive parsing and formatting unchanged, that malformed ones give
 * undefined, and that a project's location leads to the same format.
 */
import { expect, it } from 'vitest'
import { formatMachineKey, machineKeyOf, parseMachineKey } from './machineKey.ts'

// The last row contains `/wsl:` twice. Only the last one separates the distribution, so `a/wsl:b`
// remains as the desktop id.
it.each([
  ['local', { host: 'local', env: { kind: 'native' } }],
  ['local/wsl:Ubuntu', { host: 'local', env: { kind: 'wsl', distro: 'Ubuntu' } }],
  ['remote:desk-1', { host: 'remote', desktopId: 'desk-1', env: { kind: 'native' } }],
  ['remote:a/wsl:b/wsl:c', { host: 'remote', desktopId: 'a/wsl:b', env: { kind: 'wsl', distro: 'c' } }],
] as const)('parses and formats the machine key %s', (key, machine) => {
  expect(parseMachineKey(key)).toEqual(machine)
  expect(formatMachineKey(machine)).toBe(key)
})

// Both names must be non-empty when their prefix is there, and `local` must match in case.
it.each(['', 'remote:', 'local/wsl:', 'remote:x/wsl:', 'remote:/wsl:d', 'desk-1', 'LOCAL'])(
  'rejects the invalid machine key "%s"',
  (key) => {
    expect(parseMachineKey(key)).toBeUndefined()
  },
)

it('returns the machine key of a folder', () => {
  const wsl = { kind: 'wsl', distro: 'Debian', linuxPath: '/a', uncPath: '\\\\wsl$\\Debian\\a' } as const
  expect(machineKeyOf({ ...wsl, remoteServerId: 'd1' })).toBe('remote:d1/wsl:Debian')
})
