/** None for a text that isn't JSON: stored records may be damaged. */
export async function parseJsonText(text: string): Promise<unknown> {
  try {
    return JSON.parse(text)
  } catch {
    // Read as if there were no record.
    return undefined
  }
}

export async function stringifyRecord(value: unknown): Promise<string> {
  return JSON.stringify(value)
}
