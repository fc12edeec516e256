import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { keepPickedPicture } from '../browser/pickedPictures.ts'
import { openStore } from '../store/openStore.ts'
import { createAttachmentRelease } from '../threads/releaseAttachments.ts'
import { createItemStore } from './itemStore.ts'
import { indexMessages } from './messageIndex.ts'

it('finds items of a type by an index, without reading all conversations', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'quorvane-reads-'))
  onTestFinished(() => rmSync(dataDir, { recursive: true }))
  const store = openStore(':memory:')
  const asked = new Set<string>()
  const watched = { ...store, prepare: (sql: string) => (asked.add(sql), store.prepare(sql)) }

  createItemStore(watched)
  createAttachmentRelease({ dataDir, store: watched, log: () => undefined })
  await indexMessages(watched, 1000)
  const old = join(dataDir, 'browser', 'picked', 'element-1.png')
  mkdirSync(join(old, '..'), { recursive: true })
  writeFileSync(old, '')
  utimesSync(old, 0, 0)
  await keepPickedPicture(dataDir, watched, new Uint8Array())

  const byType = [...asked].filter((sql) => /FROM items.* type (=|IN) /s.test(sql))
  const plans = byType.map((sql) =>
    store
      .prepare(`EXPLAIN QUERY PLAN ${sql}`)
      .all<{ detail: string }>()
      .map(({ detail }) => detail)
      .join(),
  )
  expect(plans).not.toEqual([])
  for (const plan of plans) {
    expect(plan).toMatch(/items USING INDEX items_(by_type|to_index)/)
    expect(plan).not.toContain('TEMP B-TREE')
  }
})
