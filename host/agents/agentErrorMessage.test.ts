import { DatabaseSync } from '@photostructure/sqlite'
import { expect, it } from 'vitest'
import { agentErrorMessage } from './agentErrorMessage.ts'

it('tells the user to free space if the disk is too full to start an agent', () => {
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
