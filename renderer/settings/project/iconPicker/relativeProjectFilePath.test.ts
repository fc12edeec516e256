import { expect, it } from 'vitest'
import { relativeProjectFilePath } from './relativeProjectFilePath.ts'

it.each([
  ['C:\\Code\\Shop\\', 'c:/code/shop/Art\\Logo.png', 'Art/Logo.png'],
  ['/code/shop', '/code/shop-old/logo.png', undefined],
  ['/code/shop', '/code/shop/', undefined],
])('in the project %s, gives the file %s the relative path %s', (folder, file, relative) => {
  expect(relativeProjectFilePath(folder, file)).toBe(relative)
})
