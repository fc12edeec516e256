import { splitPathForDisplay } from '../locations.ts'

/** A folder's path whose last name shows however little room there is. Stands in a flex row. */
export function PathText({ path }: { path: string }) {
  const { head, tail } = splitPathForDisplay(path)
  return (
    <>
      <span className="truncate text-muted">{head}</span>
      <span className="max-w-full shrink-0 truncate">{tail}</span>
    </>
  )
}
