import { expect, it } from 'vitest'
import { encodeAccessoryKey, encodeTypedKey, type KeyModifier } from './encodeAccessoryKey.ts'

it.each<[string, KeyModifier[], string]>([
  ['c', ['ctrl'], '\x03'],
  ['Enter', ['ctrl'], '\x1b[13;5u'],
  ['Tab', ['shift'], '\x1b[Z'],
  ['ArrowUp', ['cmd'], '\x1b[1;9A'],
  ['Escape', ['shift', 'ctrl', 'cmd'], '\x1b[27;14u'],
])('sends the key %s with %j as %j', (key, modifiers, sent) => {
  expect(encodeAccessoryKey(key, modifiers)).toBe(sent)
})

it.each<[string, KeyModifier[], string]>([
  ['x', ['ctrl'], '\x18'],
  ['D', ['ctrl'], '\x04'],
  [' ', ['ctrl'], '\0'],
  ['1', ['ctrl'], '1'],
  ['t', ['shift'], 'T'],
])("sends %j from a phone's keyboard with %j as %j", (typed, modifiers, sent) => {
  expect(encodeTypedKey(typed, modifiers)).toBe(sent)
})
