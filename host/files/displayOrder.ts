const collator = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })

/** Sorts folders first, then by name in natural order: `file2` before `file10`. */
export function inDisplayOrder<T extends { name: string; type: string }>(entries: readonly T[]): T[] {
  const isFile = ({ type }: T) => Number(type !== 'directory')
  return [...entries].sort((a, b) => isFile(a) - isFile(b) || collator.compare(a.name, b.name))
}
