import { expect, it } from 'vitest'
import { cleanTitle, cleanUrl } from './readBrowserFocus.ts'

it('removes control characters from titles, and queries and fragments from URLs', () => {
  expect(cleanTitle('a'.repeat(400))).toBe(`${'a'.repeat(299)}…`)
  expect(cleanTitle('\u202eevil\u0007 ')).toBe('evil')
  expect(cleanTitle('\u0001\u200f')).toBeUndefined()
  expect(cleanUrl('https://shop.test/cart?token=1#pay')).toBe('https://shop.test/cart')
  expect(cleanUrl(`https://shop.test/${'a'.repeat(3000)}`)).toBe('https://shop.test')
  expect(cleanUrl('file:///etc/passwd')).toBeUndefined()
})
