import { expect, it } from 'vitest'
import { createKeyReader } from './keyInput.ts'

type Key = Partial<KeyboardEvent> & { key: string }

/** Returns the keys that are sent directly to the page. All others are left to a hidden text field. */
function typed(keys: Key[]): (string | undefined)[] {
  const read = createKeyReader()
  const press = (key: Key) => read({ type: 'keydown', code: '', ...key } as KeyboardEvent)
  return keys.map((key) => {
    const input = press(key)
    read({ type: 'keyup', code: '', ...key } as KeyboardEvent)
    return input && (input.text ?? input.key)
  })
}

it.each<[string, Key[], (string | undefined)[]]>([
  ['an accent', [{ key: 'Dead' }, { key: 'e' }, { key: 'n' }], [undefined, undefined, 'n']],
  [
    'an accent on a capital letter',
    [{ key: 'Dead' }, { key: 'Shift' }, { key: 'E', shiftKey: true }],
    [undefined, 'Shift', undefined],
  ],
  [
    'an accent that is cancelled',
    [{ key: 'Dead' }, { key: 'Backspace' }, { key: 'e' }],
    [undefined, 'Backspace', 'e'],
  ],
  ['a character typed with AltGr', [{ key: 'AltGraph' }, { key: '@' }], ['AltGraph', '@']],
])('leaves composed characters to the text field: %s', (_name, keys, result) => {
  expect(typed(keys)).toEqual(result)
})
