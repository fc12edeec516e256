import { expect, it } from 'vitest'
import { matchedText } from './matchedText.ts'

it.each([
  ['the whole query', 'flour and Sugar', '"flour and sugar"', 'flour and sugar'],
  ['the longest word of those that stand apart', 'Sugar, then flour', 'flour sugar', 'flour'],
  ['what has other accents', 'The tram to Zürich', 'zurich', 'Zürich'],
  ['what is written with a sharp s', 'Die Straße nach Bern', 'strasse', 'Straße'],
  ['nothing', 'The tram', 'boat', undefined],
])('marks %s', (_name, text, query, marked) => {
  expect(matchedText(text, query)).toBe(marked)
})
