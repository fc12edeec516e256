import { beforeEach, expect, it, vi } from 'vitest'
import { fillStatePorts } from '../ports.ts'
import { AttachmentList } from './attachmentList.ts'
import { getAttachmentPreviewUrl } from './attachmentPreviews.ts'
import type { ClientDraftDatabase } from './clientDraftDatabase.ts'
import { loadDraftAttachmentBlob } from './draftAttachments.ts'

const host = vi.hoisted(() => ({ isRemote: false, files: new Map<string, string>() }))
vi.mock('../../runtime/clientRuntime.ts', () => ({ isRemoteHttpWebsocketTransport: () => host.isRemote }))
vi.mock('../../runtime/bridge.ts', () => ({
  readBridge: () => ({ readClientDraftFile: () => undefined }),
  callHost: async (_name: string, { url }: { url: string }) => {
    const text = host.files.get(url)
    if (text === undefined) throw new Error('No such file')
    return new TextEncoder().encode(text)
  },
}))

let assets: Map<string, Blob>
let saving: Map<string, Promise<unknown>>
let retained: string[]
let reclaimed: string[]
let hold: Promise<unknown>
const settle = () => new Promise((resolve) => setTimeout(resolve, 5))
const png = (text = 'x') => new Blob([text], { type: 'image/png' })

beforeEach(() => {
  assets = new Map()
  saving = new Map()
  retained = []
  reclaimed = []
  hold = Promise.resolve()
  host.isRemote = false
  host.files = new Map([['quorvane-local://local/pics/a.png', 'picture']])
  let lastId = 0
  const database: Partial<ClientDraftDatabase> = {
    retainAsset(path) {
      retained.push(path)
      return () => void retained.splice(retained.indexOf(path), 1)
    },
    reclaimAssets: (paths) => reclaimed.push(...paths),
    stageAsset(content, name, path = `quorvane-draft-asset:${++lastId}/${encodeURIComponent(name)}`) {
      const save = async () => {
        const blob = typeof content === 'function' ? await content() : content
        await hold
        assets.set(path, blob)
      }
      const saved = save()
      saving.set(path, saved)
      saved.then(
        () => saving.delete(path),
        () => undefined,
      )
      return { path, saved }
    },
    savingAsset: (path) => saving.get(path),
    async readAsset(path) {
      const blob = assets.get(path)
      if (!blob) throw new Error('Client draft transaction failed.')
      return { path, name: '', mimeType: blob.type, blob }
    },
  }
  fillStatePorts({ clientDrafts: database as ClientDraftDatabase })
  return () => fillStatePorts({ clientDrafts: null })
})

it('names pasted pictures by the lowest free number', async () => {
  const list = new AttachmentList()
  for (const image of [png(), png(), png()]) await list.addClipboardImage(image)
  list.removeAttachment(list.getSnapshot()[1]!.id)
  await list.addClipboardImage(new Blob([], { type: 'image/svg+xml' }))
  expect(list.getAttachments().map(({ name }) => name)).toEqual(['Image 1.png', 'Image 3.png', 'Image 2.svg'])
})

it('copies a picked file, and previews the original until the copy is ready', async () => {
  const list = new AttachmentList()
  const onDraftChange = vi.fn()
  list.setOptions({ onDraftChange })
  list.addFiles(['/pics/a.png'])
  expect(list.getSnapshot()).toMatchObject([
    {
      name: 'a.png',
      uploading: true,
      previewUrl: 'quorvane-local://local/pics/a.png',
      source: { path: '/pics/a.png' },
    },
  ])
  expect(list.toSegments()).toEqual([])
  await settle()
  const [attachment] = list.getSnapshot()
  expect(attachment).not.toHaveProperty('uploading')
  expect(attachment?.previewUrl).toMatch(/^blob:/)
  expect(list.toSegments()).toEqual([{ kind: 'attachment', path: attachment?.path, mimeType: 'image/png' }])
  expect(onDraftChange).toHaveBeenCalled()
})

it('shows that a file is still being copied when its composer is opened again', async () => {
  let release: (value?: unknown) => void = () => undefined
  hold = new Promise((resolve) => (release = resolve))
  const [first, next] = [new AttachmentList(), new AttachmentList()]
  const close = first.mount()
  void first.addClipboardImage(png())
  const draft = first.getDraftAttachments()
  close()
  next.restore(draft)
  expect(next.getSnapshot()).toMatchObject([{ name: 'Image 1.png', uploading: true }])
  expect(next.getDraftAttachments()).toEqual(draft)
  release()
  await settle()
  expect(next.getSnapshot()[0]).not.toHaveProperty('uploading')
})

it("attaches a folder by its path, because folders can't be copied", async () => {
  const list = new AttachmentList()
  hold = Promise.reject(Object.assign(new Error('/pics is not a file.'), { code: 'invalid_path' }))
  host.files.set('quorvane-local://local/pics', '')
  list.addFiles(['/pics'])
  await settle()
  expect(list.toSegments()).toEqual([{ kind: 'attachment', path: '/pics' }])
})

it("doesn't copy files if the client runs on another machine than the host", () => {
  host.isRemote = true
  const list = new AttachmentList()
  list.addFiles(['/pics/a.png'])
  expect(list.getSnapshot()).toMatchObject([{ path: '/pics/a.png', source: {} }])
  expect(list.getSnapshot()[0]).not.toHaveProperty('uploading')
})

it('copies a file of this machine even if the draft belongs to a paired host', async () => {
  const list = new AttachmentList()
  list.setOptions({ source: { remoteServerId: 'attic' } })
  list.addFiles(['/pics/a.png'])
  await settle()
  const [attachment] = list.getAttachments()
  expect(attachment?.source).toEqual({ path: '/pics/a.png' })
  expect(await assets.get(attachment!.path)?.text()).toBe('picture')
})

it("doesn't copy a file that is on a paired host", () => {
  const list = new AttachmentList()
  list.addFiles(['/pics/a.png'], { remoteServerId: 'attic' })
  expect(list.getSnapshot()).toMatchObject([{ path: '/pics/a.png', source: { remoteServerId: 'attic' } }])
})

it("doesn't copy a file with a path relative to the project", () => {
  const list = new AttachmentList()
  list.addFiles(['pics/a.png'])
  expect(list.toSegments()).toEqual([{ kind: 'attachment', path: 'pics/a.png', mimeType: 'image/png' }])
})

it('ignores a copy that finishes after the list was cleared', async () => {
  const list = new AttachmentList()
  let release: (value?: unknown) => void = () => undefined
  hold = new Promise((resolve) => (release = resolve))
  list.addFiles(['/pics/a.png'])
  const pasted = list.addClipboardImage(png())
  list.clearAll()
  const onChange = vi.fn()
  list.subscribe(onChange)
  release()
  await pasted
  await settle()
  expect(list.getSnapshot()).toEqual([])
  expect(onChange).not.toHaveBeenCalled()
})

it("keeps a picture in the list even if the browser can't store it", async () => {
  const list = new AttachmentList()
  hold = Promise.reject(new Error('Full'))
  await expect(list.addClipboardImage(png())).rejects.toMatchObject({ cause: new Error('Full') })
  expect(list.getAttachments()).toHaveLength(1)
})

it('deletes a copy when its attachment is removed, but not when the composer closes', async () => {
  const list = new AttachmentList()
  const unmount = list.mount()
  await list.addClipboardImage(png())
  await list.addClipboardImage(png())
  const [first, second] = list.getSnapshot()
  list.removeAttachment(first!.id)
  expect([retained, reclaimed]).toEqual([[second!.path], [first!.path]])
  unmount()
  expect([retained, reclaimed]).toEqual([[], [first!.path]])
  list.mount()
  await settle()
  expect(retained).toEqual([second!.path])
  expect(getAttachmentPreviewUrl(list.getSnapshot()[0]!)).toMatch(/^blob:/)
})

it('recreates a lost copy from the original file', async () => {
  const path = 'quorvane-draft-asset:1/a.png'
  const attachment = { path, name: 'a.png', mimeType: 'image/png' }
  const { blob } = await loadDraftAttachmentBlob({ ...attachment, source: { path: '/pics/a.png' } })
  expect([await blob.text(), blob.type, [...assets.keys()]]).toEqual(['picture', 'image/png', [path]])
  assets.clear()
  const elsewhere = { remoteServerId: 'r', path: '/pics/a.png' }
  await expect(loadDraftAttachmentBlob({ ...attachment, source: elsewhere })).rejects.toThrow(
    'transaction failed',
  )
})

it("has no preview for a copy that hasn't been read yet", () => {
  expect(getAttachmentPreviewUrl({ path: 'quorvane-draft-asset:1/a.png' })).toBe('')
  expect(getAttachmentPreviewUrl({ path: '/a b.png' })).toBe('quorvane-local://local/a%20b.png')
  expect(getAttachmentPreviewUrl({ path: '/a.png' }, (path) => `/files${path}`)).toBe('/files/a.png')
})
