/*
 * Tests icon lookup once the theme has loaded, since earlier lookups give only the plain icons.
 */
import { beforeAll, expect, it } from 'vitest'
import { fileOrFolderIconUrl, loadFileIconTheme } from './fileIconUrl.ts'

beforeAll(loadFileIconTheme)

// The longest extension is tried first: `d.ts` matches before `ts`, while `final.pdf` falls back
// to `pdf`.
it.each([
  ['README.MD', 'readme'],
  ['index.d.ts', 'typescript-def'],
  ['report.final.pdf', 'pdf'],
  ['main.ts', 'typescript'],
  ['notes.R', 'r'],
  ['constructor', 'file'],
])('gives %s the icon %s', (name, icon) => {
  expect(fileOrFolderIconUrl(name, false)).toBe(`./assets/material-icons/${icon}.svg`)
})

it('finds and loads the icon for a folder name regardless of its case', async () => {
  const url = fileOrFolderIconUrl('Src', true)
  expect(url).toContain('folder-src.svg')
  // Dropping the leading dot turns `./assets` into the root path `/assets`.
  expect(await (await fetch(url.slice(1))).text()).toMatch(/^<svg/)
})
