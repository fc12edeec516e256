import { t } from '../text/t.ts'

const MAX_NAMED = 5

/** Lists a few names under a heading, in the body of a question. Renders nothing without names. */
export function NamedList({ heading, names }: { heading: string; names: readonly string[] }) {
  if (names.length === 0) return null
  const unnamed = names.length - MAX_NAMED
  return (
    <div>
      <p className="font-medium text-foreground">{heading}</p>
      <ul>
        {names.slice(0, MAX_NAMED).map((name, index) => (
          <li key={index} className="truncate">
            {name}
          </li>
        ))}
        {unnamed > 0 && <li>{t('{count} more', { count: unnamed })}</li>}
      </ul>
    </div>
  )
}
