import { expect, it } from 'vitest'
import { completeAddress, normalizeBrowserAddress, stripAddressScheme } from './address.ts'

it.each([
  ['localhost:5173/cart?a=1', 'http://localhost:5173/cart?a=1'],
  ['192.168.0.7', 'http://192.168.0.7'],
  ['[::1]:80/', 'http://[::1]:80/'],
  ['DevBox:3000/path?q=a b', 'http://DevBox:3000/path?q=a b'],
  ['me:pass@devbox:3000', 'http://me:pass@devbox:3000'],
  ['bücher:3000', 'http://bücher:3000'],
  ['shop.localhost:3000', 'http://shop.localhost:3000'],
  ['printer.local', 'http://printer.local'],
  ['example.com:8443', 'https://example.com:8443'],
  ['node:fs', 'https://duckduckgo.com/?q=node%3Afs'],
  ['todo: fix', 'https://duckduckgo.com/?q=todo%3A%20fix'],
  ['python:3.12', 'https://duckduckgo.com/?q=python%3A3.12'],
  ['10:30', 'https://duckduckgo.com/?q=10%3A30'],
  ['localhost5173', 'https://duckduckgo.com/?q=localhost5173'],
  ['example.com/a?b', 'https://example.com/a?b'],
  ['what is node.js', 'https://duckduckgo.com/?q=what%20is%20node.js'],
  ['  HTTP://a.b ', 'HTTP://a.b'],
  ['about:blank', 'about:blank'],
])('opens the typed address %j as %j', (typed, address) => {
  expect(normalizeBrowserAddress(typed)).toBe(address)
})

it('treats a typed address that consists of spaces as empty', () => {
  expect(normalizeBrowserAddress('   ')).toBe('')
})

it('suggests the rest of an address that is typed with or without its scheme', () => {
  expect(completeAddress('Exa', 'https://www.example.com/a')).toBe('mple.com/')
  expect(completeAddress('https://w', 'https://www.example.com/a')).toBe('ww.example.com/')
  expect(completeAddress('ht', 'https://a.example/b')).toBe('tps://a.example/')
  expect(completeAddress('a.example/te', 'https://a.example/team/b')).toBe('am/')
  expect(completeAddress('a.example/team/', 'https://a.example/team/b')).toBeUndefined()
  expect(completeAddress('b', 'https://www.example.com/a')).toBeUndefined()
  expect(stripAddressScheme('ftp://www.a.b')).toBe('ftp://www.a.b')
})
