import { lstat, readlink } from 'node:fs/promises'
import { join } from 'node:path'
import { readForeignFile } from '../files/readForeignFile.ts'
import { decodeLines } from '../files/textEncoding.ts'

/** The diffs of larger files would make the client's viewer hang. */
const MAX_SHOWN_BYTES = 5 * 1024 * 1024

/**
 * Returns the diff of an untracked file, as if it had been added. Git itself could only
 * diff one such file per command.
 */
export async function addedFileDiff(folder: string, path: string, maxBytes = Infinity): Promise<string> {
  const place = join(folder, path)
  const found = await lstat(place).catch(() => undefined)
  if (!found || found.isDirectory()) return ''
  const isLink = found.isSymbolicLink()
  const mode = isLink ? '120000' : found.mode & 0o100 ? '100755' : '100644'
  const [from, to] = [quoteName(`a/${path}`), quoteName(`b/${path}`)]
  const header = `diff --git ${from} ${to}\nnew file mode ${mode}\n`
  const unreadable = `${header}Binary files /dev/null and ${to} differ\n`
  if (!isLink && (!found.isFile() || found.size > Math.min(maxBytes, MAX_SHOWN_BYTES))) return unreadable

  // A file that is unreadable or was just deleted must not prevent the diff of all others.
  const bytes = isLink
    ? Buffer.from(await readlink(place))
    : await readForeignFile(place).catch(() => undefined)
  if (!bytes) return unreadable
  if (bytes.length === 0) return header
  if (bytes.subarray(0, 8000).includes(0)) return unreadable
  const text = decodeLines(bytes)
  const endsWithLine = text.endsWith('\n')
  const lines = (endsWithLine ? text.slice(0, -1) : text).split('\n')
  const range = lines.length === 1 ? '+1' : `+1,${lines.length}`
  const body = lines.map((line) => `+${line}\n`).join('')
  return `${header}--- /dev/null\n+++ ${to}\n@@ -0,0 ${range} @@\n${body}${endsWithLine ? '' : '\\ No newline at end of file\n'}`
}

const ESCAPES: Record<string, string> = { '\t': '\\t', '\n': '\\n', '\r': '\\r', '"': '\\"', '\\': '\\\\' }

/** Quotes a name like Git does, if it would break the format of the diff. */
function quoteName(name: string): string {
  if (!/[\0-\x1f\x7f"\\]/.test(name)) return name
  const octal = (character: string) => `\\${character.charCodeAt(0).toString(8).padStart(3, '0')}`
  return `"${name.replace(/[\0-\x1f\x7f"\\]/g, (character) => ESCAPES[character] ?? octal(character))}"`
}
