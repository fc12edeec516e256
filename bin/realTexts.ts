/*
 * Draws pseudo-random excerpts from the files under `node_modules`. Each try walks from a random
 * package down to one file and cuts a run of lines from it. All choices take their numbers from
 * one seeded generator, so adding, removing or reordering a draw changes the texts for every seed.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { randomNumbers } from '../e2e/harness/randomNumbers.ts'

const PACKAGES = join(import.meta.dirname, '../node_modules')
const READABLE =
  /\.(?:md|markdown|txt|[cm]?[jt]sx?|json|ya?ml|css|html|sh|py|proto|flow|gyp|cc|h|c)$|^[A-Z]+$/
const MAX_BYTES = 300_000
const MAX_LINES = 40

/**
 * Returns excerpts from the files of the installed packages: texts as developers read, write and paste them.
 * The same seed returns the same texts.
 */
export function realTexts(seed: number, count: number): string[] {
  const random = randomNumbers(seed)
  const oneOf = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)]
  const packages = listFolder(PACKAGES)
  const texts = new Set<string>()
  // Failed tries and duplicates don't count, so the loop goes on until there are enough different
  // texts.
  while (texts.size < count) {
    const file = pickFile(join(PACKAGES, oneOf(packages) ?? ''), oneOf)
    if (!file) continue
    // Splits after each line break, which keeps it in its line, so `join('')` restores the exact
    // text.
    const lines = readFileSync(file, 'utf8').split(/(?<=\n)/)
    const start = random() < 0.3 ? 0 : Math.floor(random() * lines.length)
    // Squaring favours short excerpts: a draw of 0.5 gives 1 + floor(0.25 × 40) = 11 lines.
    const text = lines.slice(start, start + 1 + Math.floor(random() ** 2 * MAX_LINES)).join('')
    if (text.trim() !== '' && text.length < 20_000) texts.add(random() < 0.5 ? text.replace(/\n$/, '') : text)
  }
  return [...texts]
}

function pickFile(
  path: string,
  oneOf: <Item>(items: readonly Item[]) => Item | undefined,
): string | undefined {
  for (let found = path; ;) {
    const about = statSync(found, { throwIfNoEntry: false })
    if (!about) return undefined
    if (!about.isDirectory())
      return about.size < MAX_BYTES && READABLE.test(nameOf(found)) ? found : undefined
    const entry = oneOf(listFolder(found))
    // An empty folder has no entry to choose, so the caller tries again.
    if (!entry) return undefined
    found = join(found, entry)
  }
}

const nameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1)

/** Sorted, because systems list files in different orders. */
const listFolder = (path: string) => readdirSync(path).toSorted()
