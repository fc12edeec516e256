/*
 * Checks which host a settings page edits, by passing the machine that `machineChoiceFor` finds on
 * to `hostPageProps`. A second test covers which machines can be offered for selection.
 */
import { expect, it } from 'vitest'
import type { Machine } from '../../projects/machines/machine.ts'
import {
  hostPageProps,
  type HostPageProps,
  machineChoiceFor,
  selectableSettingsMachines,
} from './machineChoice.ts'

const native = { kind: 'native' } as const
const here: Machine = {
  id: 'local',
  ref: { host: 'local', env: native },
  kind: 'local',
  label: 'Here',
  status: 'online',
}
const attic: Machine = {
  id: 'attic',
  ref: { host: 'remote', desktopId: 'a', env: native },
  kind: 'remote',
  label: 'Attic',
  status: 'offline',
  desktopId: 'a',
}

// Each row holds the name, the machines, the chosen id, whether the session is remote, the
// expected props and whether there is a selector. If `attic` is chosen but only `here` is left, no
// candidate has that id, so the page is unavailable. The selector still appears, because `here`
// differs from the chosen id.
it.each<[string, Machine[], string, boolean, HostPageProps, boolean]>([
  ['shows this machine if there is no other', [here], 'local', false, { unavailable: false }, false],
  [
    'shows the chosen paired host even while it is offline',
    [here, attic],
    'attic',
    false,
    { connectionKey: 'a' },
    true,
  ],
  ['is unavailable if the chosen host was removed', [here], 'attic', false, { unavailable: true }, true],
  ["shows a browser's own host", [{ ...here, desktopId: 'b' }], 'local', true, { connectionKey: 'b' }, false],
  ['is unavailable in a browser without a host', [here], 'local', true, { unavailable: true }, false],
])('the git page of the settings %s', (_name, machines, hostMachineId, isRemote, props, hasSelector) => {
  const choice = machineChoiceFor(
    { section: 'git', hostMachineId, crewsMachineId: 'local' },
    machines,
    isRemote,
  )
  expect([hostPageProps(choice.machine, isRemote), choice.hasSelector]).toEqual([props, hasSelector])
})

it('offers an offline machine only while it is selected', () => {
  // Without a second argument no id is kept, so the offline `attic` is dropped.
  expect(selectableSettingsMachines([here, attic])).toEqual([here])
  expect(selectableSettingsMachines([here, attic], 'attic')).toEqual([here, attic])
})
