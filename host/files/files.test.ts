/*
 * Checks the file procedures and HTTP routes against real folders on disk. A typical test builds a
 * folder or a Git repository, sends a request through `call` or `host().client`, and compares both
 * the answer and what is then on disk. Saves depend on order: a read returns a modification time,
 * the next save has to send it back, and that save returns the time for the one after. Only the
 * test of a growing file calls `fileAnswer` directly, because it has to change the file between
 * the creation of the answer and the reading of its body.
 */
import {
  appendFileSync,
  chmodSync,
  chownSync,
  cpSync,
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  renameSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { basename, join } from 'node:path'
import { Readable } from 'node:stream'
import { text } from 'node:stream/consumers'
import { describe, expect, it } from 'vitest'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import { hostForFolders, testFolder, testRepository, type TestFolder } from '../git/testRepository.ts'
import { driveThread } from '../testing/driveThread.ts'
import { createTestClient } from '../testing/testClient.ts'
import { fileAnswer } from './fileAnswer.ts'

/**
 * `host` is a function, and the tests call it only while they run. `call` sends a procedure by its
 * name, with the rights of the host's own client.
 */
const { host, call } = hostForFolders()

/**
 * Encodes each entry as one string, so that a single comparison covers order, type and
 * `hasChildren`: `src/…` is a folder with content, `empty/` one without, and a bare name is a
 * file. The host's order is kept.
 */
const names = async (folder: TestFolder, directoryPath = '') => {
  const { entries } = await call('listProjectTree', { projectLocation: folder.location, directoryPath })
  return entries.map(
    ({ name, type, hasChildren }) => `${name}${type === 'directory' ? (hasChildren ? '/…' : '/') : ''}`,
  )
}

describe('trees', () => {
  it('lists folders first, then files as people sort them', async () => {
    // The names differ in case and in digits on purpose. Compared character by character, `file10`
    // would come before `file2`, and capitals would come before all small letters.
    const folder = testRepository({ file10: '', File2: '', '.env': '', 'src/a': '', 'Docs/b': '' })
    mkdirSync(join(folder.path, 'empty'))
    // The target is relative to the folder that holds the link. A link to a folder inside the
    // project is listed as a folder, among the other folders.
    symlinkSync('src', join(folder.path, 'linked'))
    // The target is a folder too, but outside the project. It is therefore expected as plain `out`
    // among the files, with nothing to expand.
    symlinkSync('/etc', join(folder.path, 'out'))
    expect(await names(folder)).toEqual([
      'Docs/…',
      'empty/',
      'linked/…',
      'src/…',
      '.env',
      'File2',
      'file10',
      'out',
    ])
    // The path of a link works as a folder path, and lists the content of its target.
    expect(await names(folder, 'linked')).toEqual(['a'])
    // A missing folder must be an error and not an empty list, or a client couldn't tell a deleted
    // folder from an empty one.
    await expect(names(folder, 'missing')).rejects.toMatchObject({ code: 'ENOENT' })
  })

  it('tells which paths in a conversation are files or folders of the project', async () => {
    const folder = testRepository({ Makefile: '', 'src/Überblick.md': '', 'src/deep/cart.ts': '' })
    // Paths without a match stay in the list as null, so each result can be matched to its path by
    // position.
    const kindsOf = async (...paths: string[]) => {
      const { found } = await call('findProjectPaths', { projectLocation: folder.location, paths })
      return found.map((entry) => entry && `${entry.type} ${entry.path}`)
    }
    // `./src/` loses its dot and slash, and the bare name `cart.ts` is found two folders down.
    // `Node.js` and `and/or` only look like paths, and give null. The full path of the project
    // itself becomes the empty relative path, hence the space at the end of `directory `.
    expect(
      await kindsOf('Makefile', './src/', 'src/Überblick.md', 'cart.ts', 'Node.js', 'and/or', folder.path),
    ).toEqual([
      'file Makefile',
      'directory src',
      'file src/Überblick.md',
      'file src/deep/cart.ts',
      null,
      null,
      'directory ',
    ])
  })

  it("finds a new file by its name, even if the folder isn't watched", async () => {
    // This folder is not a Git repository, so the new file can't be found through Git.
    const { location: projectLocation, write } = testFolder()
    write({ 'shop/old/kettle.ts': '' })
    const find = async () => {
      const { found } = await call('findProjectPaths', { projectLocation, paths: ['kettle.ts'] })
      const { entries } = await call('searchProjectFiles', { projectLocation, query: 'kettle', limit: 1 })
      return [found[0]?.path, entries[0]?.path]
    }
    // This first search matters: it gives the host the chance to remember the folder's files
    // before the new one exists. A list kept from here would make the second check fail. With a
    // limit of 1, that check also requires the file in the upper folder to rank before the deeper
    // one of the same name.
    expect(await find()).toEqual(['shop/old/kettle.ts', 'shop/old/kettle.ts'])
    await call('createProjectEntry', { projectLocation, path: 'shop/kettle.ts', type: 'file' })
    expect(await find()).toEqual(['shop/kettle.ts', 'shop/kettle.ts'])
  })

  // `told` is the folder name in the path that is looked up, and `opened` the one in the project's
  // location. In the second row, both read "Bücher", but one has a single character for ü and the
  // other a u followed by a combining mark, so the strings differ.
  it.each([
    ['was opened through a symbolic link', 'real', 'link'],
    ['was opened with its accents in another Unicode form', 'B\u00fccher', 'Bu\u0308cher'],
  ])("finds a project's files by their full paths if its folder %s", async (_what, told, opened) => {
    const { path, write } = testFolder()
    write({ 'real/a.ts': '' })
    // In the second case, no folder is created under the name `told`. On a file system that keeps
    // the two Unicode forms apart, the path that is looked up doesn't exist as written, so asking
    // the disk for it isn't enough.
    symlinkSync('real', join(path, opened))
    const projectLocation = { kind: 'posix' as const, path: join(path, opened) }
    const { found } = await call('findProjectPaths', { projectLocation, paths: [join(path, told, 'a.ts')] })
    expect(found).toEqual([{ path: 'a.ts', type: 'file' }])
  })

  it('never replaces existing files when creating, renaming or moving', async () => {
    const folder = testFolder()
    const projectLocation = folder.location
    folder.write({ a: 'a', b: 'b', 'sub/a': 'sub' })
    // Both names now belong to one file. The system's rename does nothing in this case and still
    // reports success on POSIX systems, so its result alone wouldn't show that the name is taken.
    linkSync(join(folder.path, 'a'), join(folder.path, 'same'))
    const taken = { code: 'EEXIST' }
    await expect(
      call('renameProjectEntry', { projectLocation, path: 'a', nextName: 'same' }),
    ).rejects.toMatchObject(taken)
    await expect(
      call('createProjectEntry', { projectLocation, path: 'a', type: 'file' }),
    ).rejects.toMatchObject(taken)
    await expect(
      call('renameProjectEntry', { projectLocation, path: 'a', nextName: 'b' }),
    ).rejects.toMatchObject(taken)
    await expect(
      call('moveProjectEntry', { projectLocation, path: 'a', nextParentPath: 'sub' }),
    ).rejects.toMatchObject(taken)
    // Here the name `sub/sub` is free, so this needs a check of its own with its own code.
    await expect(
      call('moveProjectEntry', { projectLocation, path: 'sub', nextParentPath: 'sub' }),
    ).rejects.toMatchObject({
      code: 'move_into_itself',
    })
    // The new name must be a single name. Joined to the parent folder, `../c` would turn a rename
    // into a move out of the project.
    await expect(
      call('renameProjectEntry', { projectLocation, path: 'a', nextName: '../c' }),
    ).rejects.toMatchObject({
      code: 'invalid_name',
    })
    // The parent `new` doesn't exist yet and has to be created too.
    await call('createProjectEntry', { projectLocation, path: 'new/deep', type: 'directory' })
    await call('moveProjectEntry', { projectLocation, path: 'b', nextParentPath: 'new/deep' })
    // Only the case changes. On a disk that ignores case, `B` already seems to exist, because it
    // is the same file, and the check for taken names must not refuse it.
    await call('renameProjectEntry', { projectLocation, path: 'new/deep/b', nextName: 'B' })
    await call('deleteProjectEntry', { projectLocation, path: 'sub' })
    // `read` returns undefined for a missing file, which shows that `sub` was deleted with its
    // content. The content of `a` has survived all the refused attempts above.
    expect([folder.read('a'), folder.read('new/deep/B'), folder.read('sub/a')]).toEqual(['a', 'b', undefined])
    await expect(call('deleteProjectEntry', { projectLocation, path: 'sub' })).rejects.toMatchObject({
      code: 'ENOENT',
    })
  })

  it('rejects paths that leave the project through links or dots', async () => {
    const outside = testFolder()
    outside.write({ secret: 'secret' })
    const folder = testFolder()
    const projectLocation = folder.location
    // One link leads to a folder and the other directly to a file, since a check of the parent
    // folder alone would miss the second.
    symlinkSync(outside.path, join(folder.path, 'way out'))
    symlinkSync(join(outside.path, 'secret'), join(folder.path, 'link'))
    const refused = { code: 'outside_project' }
    // Four ways out: through a linked folder, through a linked file, with dots, and with a full
    // path.
    for (const path of ['way out/secret', 'link', '../x', join(outside.path, 'secret')]) {
      await expect(call('readProjectFile', { projectLocation, path })).rejects.toMatchObject(refused)
      // The time is the real one of the file outside. With a wrong time, the save could be refused
      // as outdated, and the test wouldn't show that the path is checked.
      const write = {
        projectLocation,
        path,
        content: '',
        baseModifiedAtMs: statSync(join(outside.path, 'secret')).mtimeMs,
      }
      await expect(call('writeProjectFile', write)).rejects.toMatchObject(refused)
    }
    // None of these targets exists, so the check can't depend on resolving the whole path on disk.
    // `a/../../new` starts inside the project but comes down to `../new`.
    for (const path of ['way out/new', '../new', 'a/../../new']) {
      await expect(call('createProjectEntry', { projectLocation, path, type: 'file' })).rejects.toMatchObject(
        refused,
      )
    }
    // Deleting the link itself is allowed. It is inside the project, although its target isn't.
    await call('deleteProjectEntry', { projectLocation, path: 'way out' })
    // Deleting the link must not follow it and empty the folder behind it.
    expect(outside.read('secret')).toBe('secret')
    // The path `.` is the project's folder itself, which must not be deleted as if it were an
    // entry.
    await expect(call('deleteProjectEntry', { projectLocation, path: '.' })).rejects.toMatchObject({
      code: 'invalid_path',
    })
  })

  it('lets only clients that may manage projects read files outside them', async () => {
    const folder = testFolder()
    folder.write({ a: 'text' })
    // The pairing link carries its token after the `#`. Without that sign, the rest can be parsed
    // like a query.
    const token = new URL(host().pairingLink()).hash.slice(1)
    const viewer = await createTestClient(host().address, new URLSearchParams(token).get('token')!, [
      'session:read',
    ])
    const payload = { projectLocation: folder.location, absolutePath: join(folder.path, 'a') }
    const refused = { code: 'scope_missing' }
    await expect(viewer.call('readAbsoluteFile', payload)).rejects.toMatchObject(refused)
    // View-only clients must not get access by naming any folder as the project.
    const file = { projectLocation: folder.location, path: 'a' }
    // The viewer has the scope to read, but the folder isn't a project yet. The same request
    // succeeds below once it has been added, with the viewer's scopes unchanged.
    await expect(viewer.call('readProjectFile', file)).rejects.toMatchObject(refused)
    await expect(viewer.call('getGitStatus', file)).rejects.toMatchObject(refused)
    await host().client.post('/api/projects/command', { kind: 'add-existing', path: folder.path })
    expect(await viewer.call('readProjectFile', file)).toMatchObject({ content: 'text' })
    expect(await call('readAbsoluteFile', payload)).toMatchObject({ status: 'ready', content: 'text' })
    // Hidden entries come last when browsing the host, whereas a project tree sorts `.env` before
    // `File2`. The comparison of the array also fixes its length, so further entries would fail
    // it.
    writeFileSync(join(folder.path, '.a'), '')
    expect(await call('browseHostDirectory', { path: folder.path })).toMatchObject({
      entries: [{ name: 'a', type: 'file', path: payload.absolutePath }, { name: '.a' }],
      truncated: false,
    })
  })
})

describe('texts', () => {
  // The bytes 0xfc and 0x89 are both invalid as UTF-8 here, and neither file contains a null byte,
  // yet one is a text and the other is binary. So neither test is enough by itself to tell them
  // apart. A byte order mark is reported in `hasBom` and left out of `content`, while line endings
  // stay in the content as they are. Files that can't be shown still report their size.
  it.each([
    [
      'a text file',
      Buffer.from('a\nb'),
      { status: 'ready', content: 'a\nb', lineEnding: 'lf', hasBom: false },
    ],
    [
      'a Windows text file with a byte order mark',
      Buffer.from('\uFEFFa\r\nb'),
      { status: 'ready', content: 'a\r\nb', lineEnding: 'crlf', hasBom: true },
    ],
    [
      'a text in an older encoding',
      Buffer.from([0x67, 0x72, 0xfc, 0x6e]),
      { status: 'ready', content: 'grün' },
    ],
    ['a binary file without null bytes', Buffer.from([0x89, 0x50, 1, 2]), { status: 'binary', sizeBytes: 4 }],
    ['a binary file with a null byte', Buffer.from([1, 0, 2]), { status: 'binary', sizeBytes: 3 }],
    ['a file that is too large', Buffer.alloc(6_000_000, 'a'), { status: 'too_large', sizeBytes: 6_000_000 }],
  ])('reads %s as $2', async (_name, bytes, expected) => {
    const folder = testFolder()
    writeFileSync(join(folder.path, 'file'), bytes)
    expect(await call('readProjectFile', { projectLocation: folder.location, path: 'file' })).toMatchObject(
      expected,
    )
  })

  // Only root may give a file to another user, so the test is skipped for everyone else.
  it.runIf(process.getuid?.() === 0)(
    'keeps the owner and permissions of a file if the host runs as root',
    async () => {
      const folder = testFolder()
      folder.write({ 'site.conf': 'one' })
      const place = join(folder.path, 'site.conf')
      chmodSync(place, 0o640)
      // The two ids differ from each other, so a mix-up of owner and group would show. If a save
      // replaced the file without restoring them, it would belong to root afterwards.
      chownSync(place, 33, 34)
      const file = { projectLocation: folder.location, path: 'site.conf' }
      const { modifiedAtMs } = await call('readProjectFile', file)
      await call('writeProjectFile', { ...file, content: 'two', baseModifiedAtMs: modifiedAtMs })
      expect(folder.read('site.conf')).toBe('two')
      const { uid, gid, mode } = statSync(place)
      // The mode also contains the file type, which the mask removes.
      expect([uid, gid, mode & 0o777]).toEqual([33, 34, 0o640])
    },
  )

  it("doesn't overwrite a file that changed since it was read, and keeps BOM, permissions and links", async () => {
    const folder = testFolder()
    const projectLocation = folder.location
    // The file starts with a byte order mark. Clients neither receive it in the content nor send
    // it back, so the host has to add it again with each save.
    folder.write({ real: '\uFEFFone' })
    chmodSync(join(folder.path, 'real'), 0o750)
    symlinkSync('real', join(folder.path, 'link'))
    const { modifiedAtMs } = await call('readProjectFile', { projectLocation, path: 'link' })
    const save = (content: string, baseModifiedAtMs: number) =>
      call('writeProjectFile', { projectLocation, path: 'link', content, baseModifiedAtMs })
    // The save goes through `link`, but the checks look at `real`: the content must arrive in the
    // target, with its permissions unchanged.
    const saved = await save('two', modifiedAtMs)
    expect(folder.read('real')).toBe('\uFEFFtwo')
    expect(statSync(join(folder.path, 'real')).mode & 0o777).toBe(0o750)
    // This reuses the time from before the first save. That save changed the file, so the time is
    // outdated, and the text `three` must not replace `two`.
    await expect(save('three', modifiedAtMs)).rejects.toMatchObject({
      message: 'The file changed on disk. Copy your changes, close the tab and open it again.',
    })
    // The answer to a save contains the new time, so a client can save again without reading the
    // file first.
    await save('three', saved.modifiedAtMs)
    // No temporary file may be left beside the two.
    expect(await names(folder)).toEqual(['link', 'real'])

    // Settings files are often links to a file elsewhere, and must stay links.
    const absolutePath = join(folder.path, 'link')
    const read = await call('readExternalFile', { projectLocation, absolutePath })
    const baseModifiedAtMs = read.modifiedAtMs
    await call('writeExternalFile', { projectLocation, absolutePath, content: 'four', baseModifiedAtMs })
    // `lstatSync` looks at the link itself. `statSync` would follow it and report on `real`.
    expect(lstatSync(absolutePath).isSymbolicLink()).toBe(true)
    expect(folder.read('real')).toBe('\uFEFFfour')
  })
})

it('saves a text in its old encoding, and rejects characters that the encoding lacks', async () => {
  const folder = testFolder()
  const projectLocation = folder.location
  const place = join(folder.path, 'prices.txt')
  // In Latin-1, ö is the single byte 0xf6, which is invalid as UTF-8 at this place. That is how
  // the file can be recognized as older text.
  writeFileSync(place, Buffer.from('Brötchen 35 Cent', 'latin1'))
  const file = { projectLocation, path: 'prices.txt' }
  const { modifiedAtMs } = await call('readProjectFile', file)
  const save = (content: string, baseModifiedAtMs: number) =>
    call('writeProjectFile', { ...file, content, baseModifiedAtMs })
  const saved = await save('Brötchen 0,40 €', modifiedAtMs)
  // Latin-1 has no euro sign, but Windows-1252 has one at 0x80. Decoding as `latin1` turns each
  // byte into the character with the same number, so the expected string shows the exact byte on
  // disk.
  expect(readFileSync(place).toString('latin1')).toBe('Brötchen 0,40 \x80')
  // The message names the first character that can't be stored, which lets the user find it.
  await expect(save('面包', saved.modifiedAtMs)).rejects.toMatchObject({
    message: expect.stringContaining('has no "面"') as string,
  })
  // The saved text has 15 characters at one byte each, and in UTF-8 it would take 18 bytes. The
  // length also shows that the rejected save left the file alone.
  expect(readFileSync(place)).toHaveLength(15)
})

describe('search', () => {
  // Returns the paths in the order of the host's ranking, folders included. `options` can add
  // settings or override the limit.
  const search = async (folder: TestFolder, query: string, options = {}) => {
    const { entries } = await call('searchProjectFiles', {
      projectLocation: folder.location,
      query,
      limit: 20,
      ...options,
    })
    return entries.map(({ path }) => path)
  }

  it('ranks matching file names before folder names, and leaves out ignored files', async () => {
    const folder = testRepository({
      '.gitignore': 'out\n',
      'src/button/Button.tsx': '',
      'src/button/index.ts': '',
      'src/radioButton.ts': '',
      'src/b/u/t/t/on.ts': '',
    })
    // `out` is ignored through `.gitignore`. `node_modules` isn't listed there, and must be left
    // out all the same. `button new.ts` is new to Git but not ignored, so it has to be found.
    folder.write({ 'out/button.js': '', 'node_modules/x/button.js': '', 'src/button new.ts': '' })
    // Git reports an untracked repository inside another one as a single folder, without its
    // files. `nested/button.c` is found only if the search looks into it separately.
    folder.git('init', '--quiet', 'nested')
    folder.write({ 'nested/button.c': '' })
    // After the move, the file must appear once under its new name, and no longer as
    // `radioButton.ts`.
    folder.git('mv', 'src/radioButton.ts', 'src/gone button.ts')
    writeFileSync(join(folder.path, 'src/gone button.ts'), '')
    // `src/button/index.ts` comes last because only its folder matches. `src/b/u/t/t/on.ts` is
    // missing: its path has the letters in the right order, but spread over several folders.
    expect(await search(folder, 'button')).toEqual([
      'src/button',
      'nested/button.c',
      'src/button/Button.tsx',
      'src/button new.ts',
      'src/gone button.ts',
      'src/button/index.ts',
    ])
    const everything = {
      searchConfig: { useIgnoreFiles: false, excludePatterns: ['**/{src,nested}', 'node_modules/**/b*'] },
    }
    expect(await search(folder, 'button', everything)).toEqual(['out/button.js'])
  })

  it('searches submodules, also from a subfolder of the repository', async () => {
    const scales = testRepository({ 'weigh.c': '' })
    const folder = testRepository({ 'shop/weight.ts': '' })
    // By default, Git refuses to clone a submodule from a local path. The setting applies to this
    // one command and leaves the user's configuration alone.
    const allow = ['-c', 'protocol.file.allow=always']
    folder.git(...allow, 'submodule', '--quiet', 'add', scales.path, 'shop/scales')
    expect(await search(folder, 'weigh')).toEqual(['shop/scales/weigh.c', 'shop/weight.ts'])
    // The project is now a folder within the repository, so results must be relative to `shop` and
    // not to the root that Git knows.
    const location = { kind: 'posix', path: join(folder.path, 'shop') }
    expect(await search({ ...folder, location } as TestFolder, 'weigh.c')).toEqual(['scales/weigh.c'])
  })

  it('works without git', async () => {
    const folder = testFolder()
    folder.write({ 'a/b/file': '', 'node_modules/file': '' })
    // An empty query matches everything. `node_modules` is left out even though no ignore file
    // mentions it.
    expect(await search(folder, '')).toEqual(['a', 'a/b', 'a/b/file'])
    const { entries } = await call('searchProjectTree', {
      projectLocation: folder.location,
      query: 'file',
      limit: 5,
      entryType: 'file',
    })
    expect(entries).toEqual([{ name: 'file', path: 'a/b/file', type: 'file' }])
  })

  it('finds files even if Git rejects the repository', async () => {
    const folder = testRepository({ 'src/oven.ts': '' })
    // An unfinished section header makes the configuration unreadable, so Git commands fail in
    // this folder. The search must then manage without Git.
    folder.write({ '.git/config': '[' })
    expect(await search(folder, 'oven')).toEqual(['src/oven.ts'])
  })
})

describe('bytes', () => {
  // Sends no credentials of its own, unlike `host().client`, so each test decides whether a
  // request carries a token, a ticket or neither.
  const fetchFrom = (path: string, headers: Record<string, string> = {}) =>
    fetch(host().address + path, { headers })

  it("stores an attachment in the host's data folder, under a safe form of its name", async () => {
    const authorization = `Bearer ${host().client.accessToken}`
    // Both values try to climb out of the attachments folder, because both may become part of the
    // path. Of the name, only the last part remains, with its quotes replaced: `a _b_.png`.
    const query = new URLSearchParams({ threadId: '../../t', name: '../../a "b".png' })
    const answer = await fetch(`${host().address}/api/files/attachment?${query}`, {
      method: 'POST',
      headers: { authorization, 'content-type': 'application/octet-stream' },
      body: Buffer.from([1, 2, 3]),
    })
    const { path } = (await answer.json()) as { path: string }
    expect(path.startsWith(join(host().dataDir, '.quorvane/attachments/'))).toBe(true)
    expect(basename(path)).toBe('a _b_.png')
    expect([...readFileSync(path)]).toEqual([1, 2, 3])

    const image = `/api/files/image?${new URLSearchParams({ path })}`
    // The same address is refused without credentials, then works with the token in a header, and
    // then with a ticket in the query, which suits clients that can't set headers.
    expect((await fetchFrom(image)).status).toBe(401)
    expect((await fetchFrom(image, { authorization })).headers.get('content-type')).toBe('image/png')
    const { ticket } = await host().client.post<{ ticket: string }>('/api/files/image-ticket', { path })
    expect(await (await fetchFrom(`${image}&ticket=${ticket}`)).arrayBuffer()).toHaveProperty('byteLength', 3)
    // A ticket is valid only for the path it was issued for.
    const other = `/api/files/image?${new URLSearchParams({ path: '/etc/passwd', ticket })}`
    expect((await fetchFrom(other)).status).toBe(401)
  })

  it('sends no more of a growing file than its content-length says', async () => {
    const folder = testFolder()
    folder.write({ log: 'first', empty: '' })
    // The empty file is a case of its own: a stream's `end` is inclusive, so no value of it means
    // "read nothing", and `fileAnswer` returns an empty string instead.
    for (const [name, sent] of Object.entries({ log: 'first', empty: '' })) {
      const { headers, body } = await fileAnswer(join(folder.path, name), 'text/plain', undefined)
      // The size was read before this line, but the body is consumed after it. `log` grows from 5
      // to 11 bytes, and the body must still end after the announced 5.
      appendFileSync(join(folder.path, name), 'second')
      expect(headers['content-length']).toBe(sent.length)
      expect(body instanceof Readable ? await text(body) : body).toBe(sent)
    }
  })

  it('serves ranges of a media file to clients with a ticket', async () => {
    const folder = testFolder()
    folder.write({ 'film.mp4': '0123456789', 'schöne Aussicht.svg': '<svg/>', 'notes.txt': 'x' })
    const ticketFor = (path: string) =>
      host().client.post<{ ticket: string; contentType: string }>('/api/files/media-ticket', {
        access: 'project',
        projectLocation: folder.location,
        path,
      })
    const { ticket, ...rest } = await ticketFor('film.mp4')
    expect(rest).toMatchObject({ contentType: 'video/mp4', sizeBytes: 10 })
    const url = `/api/files/media?ticket=${ticket}`
    // Both ends of a range are inclusive, so `3-5` is three bytes.
    const part = await fetchFrom(url, { range: 'bytes=3-5' })
    expect([part.status, part.headers.get('content-range'), await part.text()]).toEqual([
      206,
      'bytes 3-5/10',
      '345',
    ])
    // Without a start, the number counts from the end: 10 - 2 gives a start of 8, and the range
    // ends at 9.
    expect(await (await fetchFrom(url, { range: 'bytes=-2' })).text()).toBe('89')
    // The last byte is number 9, so a start of 10 lies after the end, which is an error and not an
    // empty answer.
    expect((await fetchFrom(url, { range: 'bytes=10-' })).status).toBe(416)
    // Renewing returns the same ticket, so an address that a player already uses stays valid.
    expect(await host().client.post('/api/files/media-renew', { ticket })).toMatchObject({ ticket })
    await host().client.post('/api/files/media-release', { ticket })
    expect((await fetchFrom(url)).status).toBe(404)

    const drawing = await fetchFrom(
      `/api/files/media?ticket=${(await ticketFor('schöne Aussicht.svg')).ticket}`,
    )
    expect(drawing.headers.get('content-security-policy')).toContain('sandbox')
    // A plain `filename` is no reliable place for characters outside ASCII. The extended form
    // holds them as percent-encoded UTF-8, where ö becomes `%C3%B6`.
    expect(drawing.headers.get('content-disposition')).toBe(
      "inline; filename*=UTF-8''sch%C3%B6ne%20Aussicht.svg",
    )
    // Text files get no media ticket at all, so the request fails here and not only when the file
    // is fetched.
    await expect(ticketFor('notes.txt')).rejects.toMatchObject({ status: 415 })
  })
})

// `part` is the project's folder within the repository, and empty if they are the same. Copying
// leaves the original in place, which the test checks separately below.
it.each([
  ['moved', '', renameSync],
  ['copied', '', (from: string, to: string) => cpSync(from, to, { recursive: true })],
  ['moved along with the repository that contains it', 'app', renameSync],
])('relocates a project and its worktrees after its folder was %s', async (_how, part, bring) => {
  const [folder, other] = [testRepository({ a: '1', 'app/b': '1' }), testFolder()]
  // The repository's settings make Git run a program. Git must not run it in the project's new folder,
  // because the user hasn't allowed that there.
  folder.git('config', 'filter.own.clean', 'cat')
  const add = async (path: string) => {
    const command = { kind: 'add-existing', path }
    return (await host().client.post<{ project: { id: string } }>('/api/projects/command', command)).project
      .id
  }
  const projectId = await add(join(folder.path, part))
  // The second project exists only for the last relocation, which must fail because its folder is
  // already taken.
  await add(other.path)
  // One worktree lies outside the repository and stays where it is, the other lies inside and
  // moves along. By default, Git links a repository and its worktrees by full paths in both
  // directions, so the move breaks the links of both in different ways.
  const worktree = join(testFolder().path, 'worktree')
  folder.git('worktree', 'add', '--quiet', worktree)
  folder.git('worktree', 'add', '--quiet', '-b', 'inner', '.quorvane/worktrees/inner one')
  const inner = (place: string) => join(place, '.quorvane/worktrees/inner one')
  // The thread works in the inner worktree, so its stored path has to change with the move as
  // well.
  const { threadId, post } = await driveThread(host().client, '', {
    kind: 'create',
    title: 'Work',
    projectId,
    worktreePath: inner(folder.path),
  })
  const { location: projectLocation } = folder
  await call('createFileCheckpoint', { threadId, checkpointItemId: 'message', projectLocation })
  const path = `${folder.path}-moved`
  bring(folder.path, path)
  const moved = testFolder(path)
  const project = { path: join(path, part) }
  expect(await call('relocateProject', { projectId, ...project })).toMatchObject({ location: project })
  for (const place of [worktree, inner(path)])
    expect(await call('getGitStatus', { projectLocation: { kind: 'posix', path: place } })).toMatchObject({
      isRepo: true,
    })
  // A commit made in the inner worktree must show up in the moved repository. A status alone
  // wouldn't prove which repository the worktree belongs to.
  testFolder(inner(path)).git('commit', '--quiet', '--allow-empty', '--message=later')
  expect(moved.git('log', '--format=%s', 'inner')).toBe('later\nfirst\n')
  // True only after copying. The original's worktree must still belong to the original, so the
  // commit above must not appear there.
  if (existsSync(folder.path))
    expect(testFolder(inner(folder.path)).git('log', '--format=%s')).toBe('first\n')
  const { threads } = await host().client.get<{ threads: Thread[] }>('/api/threads')
  expect(threads.find(({ id }) => id === threadId)?.worktreePath).toBe(inner(path))
  await expect(call('relocateProject', { projectId, path: other.path })).rejects.toMatchObject({
    status: 409,
  })

  // The refs that the host keeps must have come along to the new folder. They go when the thread
  // is deleted, possibly only after the answer, hence the polling.
  const keptFiles = () => moved.git('for-each-ref', 'refs/quorvane')
  expect(keptFiles()).not.toBe('')
  await post('command', { kind: 'delete' })
  await expect.poll(keptFiles).toBe('')
})

it('gives projects different names if their folders have the same name', async () => {
  const home = testFolder().path
  const add = async (path: string, name?: string) => {
    mkdirSync(join(home, path), { recursive: true })
    const command = { kind: 'add-existing', path: join(home, path), ...(name && { name }) }
    return (await host().client.post<{ project: { name: string } }>('/api/projects/command', command)).project
      .name
  }
  // The projects are added one after the other, and the order decides who gets the plain name.
  // `src` is the same in both paths, so the second project is told apart by `blue`. A given name
  // that equals the folder's name is treated like no name, whereas a name of the user's own, such
  // as `Mine`, may occur twice.
  expect([
    await add('red/src/api'),
    await add('blue/src/api'),
    await add('green/src/api', 'api'),
    await add('black/api', 'Mine'),
    await add('white/api', 'Mine'),
  ]).toEqual(['api', 'api (blue)', 'api (green)', 'Mine', 'Mine'])
})

it('restores the notes of a project that is removed and added again', async () => {
  const folder = testFolder()
  const command = (body: object) =>
    host().client.post<{ project: { id: string } }>('/api/projects/command', body)
  const add = async () => (await command({ kind: 'add-existing', path: folder.path })).project.id
  const projectId = await add()
  const replacement = { doc: 'Rye, at 220°', todos: [] }
  await host().client.post(`/api/projects/${projectId}/notes`, { baseRevision: null, replacement })
  await command({ kind: 'remove', projectId })
  // The restart shows that the notes were kept on disk and not just in memory.
  await host().restart()
  const again = await add()
  // The notes are found by way of the folder, and carry the id that the project has now.
  expect(await host().client.get(`/api/projects/${again}/notes`)).toMatchObject({
    notes: { ...replacement, projectId: again },
  })
})

it("rejects changes to a project's notes that are based on an older version", async () => {
  const folder = testFolder()
  const command = { kind: 'add-existing', path: folder.path }
  const { project } = await host().client.post<{ project: { id: string } }>('/api/projects/command', command)
  const path = `/api/projects/${project.id}/notes`
  expect(await host().client.get(path)).toEqual({ notes: null, guardedWrites: 1 })
  type Answer = { result: { status: string; notes: { revision: string; doc: unknown } } }
  // `baseRevision` is the revision that the writer last saw, or null if it has seen no notes yet.
  const save = (baseRevision: string | null, doc: string, writer?: object) =>
    host().client.post<Answer>(path, { baseRevision, replacement: { doc, todos: [] }, writer })
  const { result } = await save(null, 'one', { id: 'phone', save: 3 })
  expect(result).toMatchObject({ status: 'saved', notes: { projectId: project.id, doc: 'one' } })
  // Null was right for the first save, but notes exist by now. A conflict is a normal answer that
  // contains the current notes, so the client can merge without another request.
  expect(await save(null, 'two')).toEqual({ result: { status: 'conflict', notes: result.notes } })
  // A window may be closed before it gets the answer to a save. When it opens again, `writers` shows it that
  // its save has arrived, even if other windows have saved since.
  const { result: next } = await save(result.notes.revision, 'three', { id: 'desk', save: 1 })
  // `writers` keeps the last save number of each writer. The entry of `phone` survives the save by
  // `desk`.
  expect(next).toMatchObject({ status: 'saved', notes: { writers: { phone: 3, desk: 1 } } })
  // An unknown project is an error, unlike a known one without notes, which answers with null.
  await expect(host().client.get('/api/projects/unknown/notes')).rejects.toMatchObject({ status: 404 })
})

it('accepts only one of several concurrent saves of a file', async () => {
  const folder = testFolder()
  folder.write({ a: 'base' })
  const file = { projectLocation: folder.location, path: 'a' }
  const { modifiedAtMs: baseModifiedAtMs } = await call('readProjectFile', file)
  const texts = ['one', 'two', 'three', 'four', 'five']
  // All five saves start from the same modification time. If the host compared times and wrote
  // without keeping other saves out in between, several could pass the comparison. `allSettled`
  // waits for the rejected ones too.
  const saves = await Promise.allSettled(
    texts.map((content) => call('writeProjectFile', { ...file, content, baseModifiedAtMs })),
  )
  // The left side lists the texts whose saves succeeded. It equals a list of one only if a single
  // save won and its text is the one on disk.
  expect(texts.filter((_text, index) => saves[index]!.status === 'fulfilled')).toEqual([folder.read('a')])
})

it('shortens the name of an attachment that is too long for the disk', async () => {
  // Each of these characters takes 3 bytes in UTF-8, so the name has 90 × 3 + 4 = 274 bytes, while
  // common file systems allow 255. The limit counts bytes, not characters.
  const query = new URLSearchParams({ threadId: 't', name: `${'語'.repeat(90)}.png` })
  const { path } = await host().client.post<{ path: string }>(`/api/files/attachment?${query}`, 'bytes')
  // The extension must survive, and the cut must fall between two characters, or a broken one
  // would show up before the dot.
  expect(basename(path)).toMatch(/^語+\.png$/)
})
