/*
 * Moves a host's data folder twice and checks after each move that a conversation still names an
 * attachment that can be read. The first host stores the attachment and a thread that mentions it,
 * then stops before the folder is renamed. Each later host opens the renamed folder, so the paths
 * in its history show what was rewritten.
 */
import { mkdtempSync, readFileSync, renameSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { openStore } from '../store/openStore.ts'
import { clearFolder } from '../testing/clearFolder.ts'
import { driveThread, script } from '../testing/driveThread.ts'
import { startTestHost } from '../testing/startTestHost.ts'

it("finds attachments after the data folder was moved, even if its old path wasn't stored", async () => {
  const places = mkdtempSync(join(tmpdir(), 'quorvane-moves-'))
  onTestFinished(() => clearFolder(places))
  const folderOf = (name: string) => join(places, name)
  // The quotes are escaped in stored JSON, so the former path has to be found and replaced in its
  // escaped form.
  const first = await startTestHost({ dataDir: folderOf('former "one"') })
  const { path } = await first.client.post<{ path: string }>(
    '/api/files/attachment?threadId=draft-a&name=a.txt',
    'bytes',
  )
  const thread = await driveThread(first.client, script({ say: 'Seen' }), {
    segments: [{ kind: 'attachment', path }],
  })
  await thread.until('finished')
  await first.stop()

  let before = 'former "one"'
  for (const name of ['second', 'third']) {
    renameSync(folderOf(before), folderOf(name))
    before = name
    // Only the first move loses the stored location, so the messages must be searched for it. The
    // second move can use what the host stored while it ran in `second`.
    if (name === 'second') {
      const store = openStore(join(folderOf(name), 'quorvane.sqlite'))
      store.prepare("DELETE FROM host WHERE name = 'attachmentsFolder'").run()
      store.close()
    }
    const host = await startTestHost({ dataDir: folderOf(name) })
    const history = JSON.stringify(await host.client.get(`/api/threads/${thread.threadId}/history`))
    await host.stop()
    expect(history).not.toContain('former')
    const [named = ''] = /[^"]+\/\.quorvane\/attachments\/[^"]+/.exec(history) ?? []
    expect(named).toMatch(folderOf(name))
    expect(readFileSync(named, 'utf8')).toContain('bytes')
  }
})
