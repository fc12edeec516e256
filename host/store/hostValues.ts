import type { Store } from './openStore.ts'

/** Reads a stored value that concerns the whole host, such as its id. */
export function readHostValue<T>(store: Store, name: string): T | undefined {
  const row = store.prepare('SELECT value FROM host WHERE name = ?').get<{ value: string }>(name)
  return row && (JSON.parse(row.value) as T)
}

export function writeHostValue(store: Store, name: string, value: unknown): void {
  store
    .prepare(
      'INSERT INTO host (name, value) VALUES (?, ?) ON CONFLICT (name) DO UPDATE SET value = excluded.value',
    )
    .run(name, JSON.stringify(value))
}
