/*
 * Checks extension and type lookup on paths of both platforms, and that a local path survives
 * conversion to a URL and back, except that backslashes become slashes.
 */
import { expect, it } from 'vitest'
import { mimeTypeForPath, pathExtension } from './fileTypes.ts'
import { decodeFileUrlPath, localFileUrl } from './fileUrls.ts'

it.each([
  ['C:\\src\\main.rs', 'rs', 'text/plain'],
  ['photo.JPG', 'jpg', 'image/jpeg'],
])('the file %s has the extension "%s" and the type %s', (path, extension, mimeType) => {
  expect([pathExtension(path), mimeTypeForPath(path)]).toEqual([extension, mimeType])
})

// Only the last dot of the last segment counts, so the dot in `dir.old` is ignored.
it.each([
  ['archive.tar.GZ', 'the extension "gz"', 'gz'],
  ['dir.old/readme', 'no extension', ''],
])('the file %s has %s and no known type', (path, _extension, extension) => {
  expect([pathExtension(path), mimeTypeForPath(path)]).toEqual([extension, undefined])
})

it.each([
  ['C:\\Users\\a b\\x.png', 'C:/Users/a%20b/x.png'],
  ['/tmp/issue #1?.txt', 'tmp/issue%20%231%3F.txt'],
])('converts %s to a URL and back', (path, encoded) => {
  expect(localFileUrl(path)).toBe(`quorvane-local://local/${encoded}`)
  // On `win32`, decoding drops the slash before the drive letter, while on Linux the leading slash
  // belongs to the path.
  const platform = path.startsWith('C:') ? 'win32' : 'linux'
  expect(decodeFileUrlPath(localFileUrl(path), platform)).toBe(path.replaceAll('\\', '/'))
})
