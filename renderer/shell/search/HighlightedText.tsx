/*
 * Renders a text with its matches marked, emitting the plain part before each range and the
 * remainder after the last. For "gr" in "git review", it marks "g" and "r" around a plain "it ".
 */
import { Fragment } from 'react'
import { type PreparedSearchQuery, searchMatchRanges } from './searchMatching.ts'

export function HighlightedText({
  text,
  query,
  fuzzy = true,
}: {
  text: string
  query: PreparedSearchQuery
  fuzzy?: boolean
}) {
  const ranges = searchMatchRanges(text, query, fuzzy)
  return (
    <>
      {ranges.map(({ start, end }, index) => (
        <Fragment key={start}>
          {text.slice(ranges[index - 1]?.end ?? 0, start)}
          <mark className="rounded-xs bg-accent-soft font-semibold text-foreground">
            {text.slice(start, end)}
          </mark>
        </Fragment>
      ))}
      {text.slice(ranges.at(-1)?.end ?? 0)}
    </>
  )
}
