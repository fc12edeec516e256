import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { emptyPlace, removePlace } from './place.ts'

const READ_ALL = `
  import { execFile, execFileSync } from 'node:child_process'
  import { readFileSync } from 'node:fs'
  import { readFile } from 'node:fs/promises'
  import { promisify } from 'node:util'
  const [folder] = process.argv.slice(1)
  const file = folder + '/notes.txt'
  const ways = [
    () => readFileSync(file, 'utf8'),
    () => readFile(file, 'utf8'),
    () => execFileSync('cat', ['notes.txt'], { cwd: folder, encoding: 'utf8' }),
    async () => (await promisify(execFile)('sh', ['-c', 'cat ' + file])).stdout,
  ]
  const read = (way) => Promise.resolve().then(way).catch(() => 'missing')
  console.log((await Promise.all(ways.map(read))).join())`

it("a machine's programs can read its own files, but not those of another machine", () => {
  const [near, far] = [emptyPlace(), emptyPlace()]
  onTestFinished(() => [near, far].forEach(removePlace))
  const read = ({ folder }: typeof near) => {
    writeFileSync(join(folder, 'notes.txt'), 'Rye')
    const args = ['--input-type=module', '--eval', READ_ALL, folder]
    return execFileSync(process.execPath, args, { env: near.env, encoding: 'utf8', stdio: 'pipe' }).trim()
  }
  expect(read(near)).toBe('Rye,Rye,Rye,Rye')
  expect(read(far)).toBe('missing,missing,missing,missing')
})
