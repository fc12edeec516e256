/*
 * Checks which string is marked in a text for a given query, one table row for each case.
 */
import { expect, it } from 'vitest'
import { matchedText } from './matchedText.ts'

// In the second row both words have five letters. The sort by length is stable, so `flour`, first
// in the query, wins.
it.each([
  ['the whole query', 'flour and Sugar', '"flour and sugar"', 'flour and sugar'],
  [
    "only the longest word of the query if its words aren't together in the text",
    'Sugar, then flour',
    'flour sugar',
    'flour',
  ],
  ['a word that differs from the query only in accents', 'The tram to Zürich', 'zurich', 'Zürich'],
  ['a word with "ß" if the query contains "ss"', 'Die Straße nach Bern', 'strasse', 'Straße'],
  ['nothing without a match', 'The tram', 'boat', undefined],
])('in a search result, marks %s', (_name, text, query, marked) => {
  expect(matchedText(text, query)).toBe(marked)
})
