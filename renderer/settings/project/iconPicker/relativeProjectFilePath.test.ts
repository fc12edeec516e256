import { expect, it } from 'vitest'
import { relativeProjectFilePath } from './relativeProjectFilePath.ts'

it.each([
  ['C:\\Code\\Shop\\', 'c:/code/shop/Art\\Logo.png', 'Art/Logo.png'],
  ['/code/shop', '/code/shop-old/logo.png', undefined],
  ['/code/shop', '/code/shop/', undefined],
])('sees from %s the file %s as %s', (folder, file, relative) => {
  expect(relativeProjectFilePath(folder, file)).toBe(relative)
})
