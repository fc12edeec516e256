import { DatabaseSync } from '@photostructure/sqlite'
import { expect, it } from 'vitest'
import { agentErrorMessage } from './agentErrorMessage.ts'

it('says what to do when the disk had no room for the start of an agent', () => {
  const database = new DatabaseSync(':memory:')
  database.exec('PRAGMA max_page_count = 1')
  let failure: unknown
  try {
    database.exec('CREATE TABLE threads (id)')
  } catch (error) {
    failure = error
  }
  expect(agentErrorMessage(failure)).toMatch(/^The disk of the host is full. Free some space/)
})
