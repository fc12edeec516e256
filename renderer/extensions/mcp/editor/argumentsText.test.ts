/*
 * Checks that quotes, backslashes and apostrophes are split as expected, and that formatting the
 * arguments and parsing them again gives the same list.
 */
import { expect, it } from 'vitest'
import { formatArguments, parseArguments } from './argumentsText.ts'

it.each([
  [`-y 'my notes' --name="a b" --dir='c d'`, ['-y', 'my notes', '--name=a b', '--dir=c d']],
  [`C:\\Work\\x don't and can't`, ['C:\\Work\\x', "don't", 'and', "can't"]],
  [`'{"a": "b c"}'`, ['{"a": "b c"}']],
])('splits the command-line arguments %s into %j', (text, args) => {
  expect(parseArguments(text)).toEqual(args)
  expect(parseArguments(formatArguments(args))).toEqual(args)
})
