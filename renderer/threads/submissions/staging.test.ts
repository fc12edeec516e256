/*
 * Covers where an attachment's path points once the receiving thread is known, and when that
 * thread's host still counts as the same one. The first two tests compare a thread on this machine
 * with one on a paired host, and the last one drives the connection state under a running watcher.
 * Ports and globals are shared between tests, so those that replace them reset them at the end.
 */
import 'fake-indexeddb/auto'
import { expect, it, vi } from 'vitest'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { ClientDraftDatabase } from '../../state/drafts/clientDraftDatabase.ts'
import { disposeConnectedHost } from '../../runtime/connections/connectedHost.ts'
import { setConnectionLive } from '../../runtime/connections/hostEventSocketRegistry.ts'
import { fillStatePorts } from '../../state/ports.ts'
import { readClientDraftAsset, stageClientDraftAsset } from './assets.ts'
import { resolveDraftAttachmentsForTarget, watchTarget } from './staging.ts'

const MEGABYTE = 1024 * 1024

it('attaches the path of a file that is too large to copy, if the agent can read it', async () => {
  const database: Partial<ClientDraftDatabase> = { readAsset: readClientDraftAsset }
  fillStatePorts({ clientDrafts: database as ClientDraftDatabase })
  // At 21 MB, the file is just over the 20 MB limit, so loading its staged copy fails and the
  // fallback to `source.path` decides the result.
  const { path } = stageClientDraftAsset(new Blob([new Uint8Array(21 * MEGABYTE)]), 'run.log')
  const attachment = { id: 'a', path, name: 'run.log', isImage: false, source: { path: '/logs/run.log' } }
  const resolveFor = (target: Partial<Thread>) =>
    resolveDraftAttachmentsForTarget({ segments: [], attachments: [attachment] }, target as Thread)

  expect(await resolveFor({ id: 'here' })).toEqual([{ kind: 'attachment', path: '/logs/run.log' }])
  await expect(resolveFor({ id: 'there', remoteServerId: 'paired' })).rejects.toThrow(
    'run.log is too large to attach. The limit is 20 MB.',
  )
  fillStatePorts({ clientDrafts: null })
})

it("copies a file of this machine's project for an agent on another one", async () => {
  const files = { 'quorvane-local://local/shop/Makefile': new TextEncoder().encode('all:') }
  const readClientDraftFile = async ({ url }: { url: keyof typeof files }) => files[url]
  vi.stubGlobal('quorvane', { readClientDraftFile })
  // The empty `source` matters: without one, the path would be returned unchanged. With it, the
  // file counts as this machine's and `path` stands in for the missing `source.path`.
  const attachment = { id: 'a', path: '/shop/Makefile', name: 'Makefile', isImage: false, source: {} }
  const far = { id: 'there', remoteServerId: 'paired' } as Thread
  const [sent] = await resolveDraftAttachmentsForTarget({ segments: [], attachments: [attachment] }, far)
  vi.unstubAllGlobals()
  expect(await (await readClientDraftAsset(sent!.path)).blob.text()).toBe('all:')
})

it('still sends a message after its host was offline for a while, but not if the host was removed', () => {
  const thread = { id: 'there', remoteServerId: 'paired', remoteId: 't1' } as Thread
  setConnectionLive('paired', true)
  // The watcher looks up its host once, here, so it must start before the host is disposed.
  const isTargetCurrent = watchTarget(thread)
  setConnectionLive('paired', false)
  expect(isTargetCurrent()).toBe(true)
  disposeConnectedHost('paired')
  expect(isTargetCurrent()).toBe(false)
})
