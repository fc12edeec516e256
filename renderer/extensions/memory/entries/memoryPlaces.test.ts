/*
 * Checks the pure helpers for memory places: which body is saved after an edit, which filters are
 * offered, and how the projects of a host are combined. A small factory supplies complete entries,
 * so each test names only the fields that it depends on.
 */
import { expect, it } from 'vitest'
import type { MemoryEntry } from '../../../contracts/records/extensions/memory.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { buildMemoryProjectOptions, memoryFilterOptions, toSavedMemory } from './memoryPlaces.ts'

/**
 * Summary and body are equal by default, which toSavedMemory treats as a memory without longer
 * text.
 */
const entry = (more: Partial<MemoryEntry>): MemoryEntry => ({
  id: '1',
  scope: 'global',
  category: 'user',
  summary: 'Short',
  body: 'Short',
  polarity: 'positive',
  pinned: false,
  lockedByUser: false,
  updatedAt: '2026-01-01T00:00:00Z',
  ...more,
})
const edited = { summary: 'New', pinned: false, scope: 'global', projectId: null } as const

it('keeps the longer text of a memory when only its summary is edited', () => {
  expect(toSavedMemory(edited, entry({}))).toMatchObject({ summary: 'New', body: 'New' })
  expect(toSavedMemory(edited, entry({ body: 'Long' }))).toMatchObject({ summary: 'New', body: 'Long' })
})

it("offers a filter for memories of projects that this client doesn't know", () => {
  const entries = [
    entry({ scope: 'project', projectId: 'far' }),
    entry({ scope: 'project', projectId: null }),
  ]
  // The null project id must lead to its own filter, separate from the unknown project "far".
  const filters = memoryFilterOptions(entries, [{ id: 'near', name: 'Bakery' }], undefined)
  // Skips the two fixed options for all and for global memories.
  expect(filters.map(({ id }) => id).slice(2)).toEqual(['project:near', 'project:far', 'no-project'])
})

it("lists the projects of a paired host once, with that host's ids", () => {
  const projects = [
    { id: 'remote:desk:project:a', name: 'Shown name', remoteServerId: 'desk' },
    { id: 'b', name: 'Of this machine' },
  ] as Project[]
  // The same project as the first one above, here under the host's own id. The name from the
  // client's list is expected to win.
  const hostProjects = [{ id: 'a', name: 'Its own name' }] as Project[]
  const options = { projects, hostProjects, isRemoteSession: false, onlyId: undefined }
  expect(buildMemoryProjectOptions({ ...options, connectionKey: 'desk' })).toEqual([
    { id: 'a', name: 'Shown name' },
  ])
  // Without a connection key, only the project without a remote server remains.
  expect(buildMemoryProjectOptions({ ...options, connectionKey: undefined })).toMatchObject([{ id: 'b' }])
})
