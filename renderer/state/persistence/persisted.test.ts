/*
 * Checks that a store wrapped in `persisted` holds its writes back until its record has been read.
 * Each test builds a small notes store on a fake storage, settles one of its pending reads by
 * index, and then looks at the store and at the `written` list. Awaiting `settled` between steps
 * lets the promise callbacks of the previous step finish first.
 */
import { describe, expect, it } from 'vitest'
import { create } from 'zustand'
import type { StorageValue } from 'zustand/middleware'
import { quiet } from '../app/quiet.ts'
import { persisted, type StoreStorage } from './persisted.ts'

type Saved = { notes: string[] }
type State = Saved & { add: (note: string) => void; unrelated: number }

/** A storage whose reads stay pending until the test answers them. */
function slowRecord(notes: string[] | null) {
  const written: StorageValue<Saved>[] = []
  // Gets one entry per `getItem` call, in order, so its length also tells how often the store has
  // tried to read.
  const reads: { succeed: () => void; fail: () => void }[] = []
  const storage: StoreStorage<Saved> = {
    getItem: () =>
      new Promise((resolve, reject) => {
        reads.push({
          succeed: () => resolve({ state: { notes: notes as string[] }, version: 1 }),
          fail: () => reject(new Error('the host is gone')),
        })
      }),
    setItem: async (_name, value) => {
      written.push(value)
    },
    removeItem: async () => undefined,
  }
  return { storage, written, reads }
}

function createNotes(storage: StoreStorage<Saved>, failures: unknown[] = []) {
  let record: Saved = { notes: [] }
  return create<State>()(
    persisted(
      quiet((set) => ({
        notes: [],
        unrelated: 0,
        add: (note) => set((state) => ({ notes: [...state.notes, note] })),
      })),
      {
        name: 'notes',
        version: 1,
        storage,
        // Returns the same object while `notes` is the same array. `persisted` compares this
        // object by identity after a failed read, so a fresh object each time would make an
        // unrelated change trigger another read.
        partialize: ({ notes }) => (record.notes === notes ? record : (record = { notes })),
        merge: (saved, current) => ({
          ...current,
          notes: [...(saved ? (saved as Saved).notes : []), ...current.notes],
        }),
        reportReadFailure: (error) => failures.push(error),
      },
    ),
  )
}

const settled = () => new Promise((resolve) => setTimeout(resolve))

describe('a persisted store', () => {
  it('writes nothing while its record is being read, then writes the merged state', async () => {
    const { storage, written, reads } = slowRecord(['old'])
    const store = createNotes(storage)
    store.getState().add('new')
    await settled()
    expect(written).toEqual([])

    reads[0]?.succeed()
    await settled()
    expect(store.getState().notes).toEqual(['old', 'new'])
    expect(written.map(({ state }) => state.notes)).toEqual([['old', 'new']])
  })

  it("starts empty if its record can't be read, and reads it again before writing", async () => {
    const { storage, written, reads } = slowRecord(['old'])
    const failures: unknown[] = []
    const store = createNotes(storage, failures)
    reads[0]?.fail()
    await settled()
    expect(store.persist.hasHydrated()).toBe(true)
    expect(failures).toHaveLength(1)

    // Saved part unchanged, so no retry.
    store.setState({ unrelated: 1 })
    await settled()
    expect(reads).toHaveLength(1)

    // This changes the saved part, so the store reads again instead of writing. That read fails
    // too, and it takes another change to start the third.
    store.getState().add('first')
    await settled()
    reads[1]?.fail()
    await settled()
    expect(written).toEqual([])

    store.getState().add('second')
    await settled()
    reads[2]?.succeed()
    await settled()
    expect(written.at(-1)?.state.notes).toEqual(['old', 'first', 'second'])
  })

  it('ignores an invalid record, and replaces it with the next change', async () => {
    // The null ends up in `notes`, where spreading it makes `merge` throw. The store then merges
    // `undefined` instead and keeps its defaults.
    const { storage, written, reads } = slowRecord(null)
    const failures: unknown[] = []
    const store = createNotes(storage, failures)
    reads[0]?.succeed()
    await settled()
    expect(store.persist.hasHydrated()).toBe(true)
    expect(failures).toHaveLength(1)
    store.getState().add('new')
    // No wait is needed: the record counts as read, so the change reaches `setItem` synchronously.
    expect(written.at(-1)?.state.notes).toEqual(['new'])
  })
})
