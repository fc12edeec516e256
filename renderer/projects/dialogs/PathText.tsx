import { splitPathForDisplay } from '../locations.ts'

/** Shows a path whose last part always stays visible. Must be inside a flex row. */
export function PathText({ path }: { path: string }) {
  const { head, tail } = splitPathForDisplay(path)
  return (
    <>
      <span className="truncate text-muted">{head}</span>
      <span className="max-w-full shrink-0 truncate">{tail}</span>
    </>
  )
}
