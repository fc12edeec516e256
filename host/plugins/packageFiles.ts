import { readForeignFile } from '../files/readForeignFile.ts'
import { createHash } from 'node:crypto'
import { lstat, mkdir, readdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { HostError } from '../http/hostError.ts'

const MAX_FILES = 5000
const MAX_BYTES = 100 * 1024 * 1024

/**
 * Returns the digest of a package. With a `target`, the same bytes are also copied there: what was reviewed
 * is installed, even if the folder changes meanwhile.
 */
export async function digestPackage(folder: string, target?: string): Promise<string> {
  const hash = createHash('sha256')
  const paths = await listFiles(folder)
  let bytes = 0
  for (const path of paths) {
    const { size, mode } = await lstat(join(folder, path))
    bytes += size
    if (bytes > MAX_BYTES) throw tooLarge()
    const content = await readForeignFile(join(folder, path), MAX_BYTES)
    const isProgram = (mode & 0o100) !== 0
    hash.update(JSON.stringify([path, isProgram, content.length])).update(content)
    if (!target) continue
    await mkdir(dirname(join(target, path)), { recursive: true })
    await writeFile(join(target, path), content, { mode: isProgram ? 0o755 : 0o644 })
  }
  return hash.digest('hex')
}

async function listFiles(root: string): Promise<string[]> {
  const files: string[] = []
  const waiting = ['']
  for (let folder = waiting.pop(); folder !== undefined; folder = waiting.pop()) {
    for (const entry of await readdir(join(root, folder), { withFileTypes: true })) {
      if (entry.name === '.git') continue
      const path = folder ? `${folder}/${entry.name}` : entry.name
      if (entry.isDirectory()) waiting.push(path)
      else if (entry.isFile()) files.push(path)
      else
        throw new HostError(
          422,
          'package_link',
          `The package holds a link, which could lead anywhere: ${path}`,
        )
      if (files.length > MAX_FILES) throw tooLarge()
    }
  }
  return files.toSorted()
}

const tooLarge = () => new HostError(413, 'package_too_large', 'This package is too large for a plugin.')
