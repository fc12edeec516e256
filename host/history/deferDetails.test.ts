import { expect, it } from 'vitest'
import type { HostRuntimeItem } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import { toolItemType, toolPayload } from '../agents/toolPayload.ts'
import { deferDetails } from './deferDetails.ts'

const long = 'x'.repeat(20_000)
const call = (payload: HostRuntimeItem['payload']): HostRuntimeItem => ({
  id: 'i',
  type: 'tool_call',
  state: 'completed',
  payload,
  streams: {},
})

it('omits long details of an item, but keeps what its collapsed row shows', () => {
  const args = { pattern: 'sum' }
  const search = call({ name: 'Grep', args, result: long })
  expect(deferDetails(search)).toEqual({ ...call({ name: 'Grep', args }), detailsDeferred: true })
  const edit = call({ path: 'a', linesAdded: 9, changes: [{ path: 'a', diff: long }] })
  expect(deferDetails(edit)).toEqual({ ...call({ path: 'a', linesAdded: 9 }), detailsDeferred: true })
  expect(deferDetails(call({ args, result: 'short' }))).toEqual(call({ args, result: 'short' }))
})

it('keeps a long plan, because the user must see it to approve it', () => {
  const plan = { kind: 'switch_mode', rawInput: { plan: long } } as const
  const item = call(toolPayload(toolItemType(plan), plan))
  expect(deferDetails(item)).toEqual(item)
})
