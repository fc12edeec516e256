import { expect, it } from 'vitest'
import { matchedText } from './matchedText.ts'

it.each([
  ['the whole query', 'flour and Sugar', '"flour and sugar"', 'flour and sugar'],
  ['the longest matching word if the words stand apart', 'Sugar, then flour', 'flour sugar', 'flour'],
  ['a word with other accents', 'The tram to Zürich', 'zurich', 'Zürich'],
  ['a word with "ß" for "ss"', 'Die Straße nach Bern', 'strasse', 'Straße'],
  ['nothing without a match', 'The tram', 'boat', undefined],
])('marks %s', (_name, text, query, marked) => {
  expect(matchedText(text, query)).toBe(marked)
})
