import type { ReactNode } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import { beforeEach, expect, it } from 'vitest'
import type { HostEvent } from '../../contracts/records/hosts/hostEvent.ts'
import { attachToastQueue } from '../../frame/toast/toast.ts'
import { handleHostEvent } from '../../remote/connect/hostEvents.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import type { RemoteServer } from '../../remote/servers/types.ts'
import { noteGitEvent } from './noteGitEvent.ts'

const shown = new Map<string, string>()
let count = 0

beforeEach(() => {
  shown.clear()
  attachToastQueue({
    add({ content }) {
      const key = String(++count)
      shown.set(key, renderToStaticMarkup(content.description as ReactNode))
      return key
    },
    close: (key) => void shown.delete(key),
  })
  const servers = ['attic', 'cellar'].map((desktopId) => ({ desktopId, label: desktopId }) as RemoteServer)
  remoteServers.setState({ servers })
})

let seq = 0
const hearFrom = (machine: string, event: HostEvent) =>
  handleHostEvent(machine, { type: 'event', seq: ++seq, event }, { readySeq: 0, isShortBreak: false })

const keptWork = (commit: string): HostEvent => ({
  type: 'work-kept',
  name: 'bakery',
  folder: '/bakery',
  commit,
  until: '2026-02-01',
  leftOut: [],
})

it.each<HostEvent>([
  keptWork('abc'),
  { type: 'folder-kept', folder: '/bakery', until: '2026-02-01' },
  { type: 'stash-kept', folder: '/bakery', keptStash: 'abc' },
  { type: 'submodules-unpushed', folder: '/bakery', submodules: ['recipes'] },
])('names the machine of a folder that may exist on this one, too: $type', (event) => {
  hearFrom('attic', event)
  noteGitEvent(event)
  const [ofAttic, ofThisMachine] = shown.values()
  expect(ofAttic).toMatch(/\/bakery/)
  expect(ofAttic).toContain('Machine: attic')
  expect(ofThisMachine).toMatch(/\/bakery/)
  expect(ofThisMachine).not.toContain('Machine')
})

it('lists the kept copies of each machine in one toast', () => {
  hearFrom('attic', keptWork('abc'))
  hearFrom('cellar', keptWork('def'))
  hearFrom('attic', keptWork('fed'))
  const [ofCellar, ofAttic] = shown.values()
  expect(shown.size).toBe(2)
  expect(ofCellar).toMatch(/apply def.*cellar/)
  expect(ofAttic).toMatch(/apply abc\n.*apply fed.*attic/)
})
