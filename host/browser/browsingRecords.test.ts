/*
 * Checks the order of suggestions in a store that exists only in memory.
 */
import { expect, it } from 'vitest'
import { openStore } from '../store/openStore.ts'
import { createBrowsingRecords } from './browsingRecords.ts'

it('ranks addresses that start with the typed text above those that only contain it', () => {
  const records = createBrowsingRecords(openStore(':memory:'))
  // Contains `://shop` only in its query, so three visits mustn't lift it above a host that starts
  // with the text.
  const often = 'https://search.example/?from=https://shop.example/'
  for (const url of [often, often, often, 'https://www.shop.example/bread']) records.visited(url)
  expect(records.suggest('shop').map(({ url }) => url)).toEqual(['https://www.shop.example/bread', often])
})
