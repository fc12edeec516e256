/*
 * Checks which files count as inside a project's folder, and that the result is a relative path
 * with forward slashes.
 */
import { expect, it } from 'vitest'
import { relativeProjectFilePath } from './relativeProjectFilePath.ts'

it('compares Windows paths without regard to case or the kind of slash', () => {
  expect(relativeProjectFilePath('C:\\Code\\Shop\\', 'c:/code/shop/Art\\Logo.png')).toBe('Art/Logo.png')
})

// The prefix is `/code/shop/` with its final slash, so the sibling `shop-old` doesn't match. The
// folder itself matches but leaves an empty path, which becomes undefined.
it.each(['/code/shop-old/logo.png', '/code/shop/'])('%s is no file in the project /code/shop', (path) => {
  expect(relativeProjectFilePath('/code/shop', path)).toBeUndefined()
})
