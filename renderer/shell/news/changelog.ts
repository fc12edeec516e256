import * as z from 'zod'
import { lazy, text } from '../../contracts/kit.ts'

export const CHANGE_KIND_ORDER = ['added', 'improved', 'fixed'] as const

const ChangelogSchema = lazy(() => {
  const change = z.object({
    kind: z.enum(CHANGE_KIND_ORDER),
    label: text.optional(),
    text,
    /**
     * `headline` is shown in the one-line announcement of news. `feature` is the id of the feature to which
     * the announcement's details link.
     */
    headline: text.optional(),
    feature: text.optional(),
  })
  const tagline = z
    .string()
    .regex(/^\S+ \S+$/)
    .optional()
  const release = z.object({
    version: text,
    date: text,
    title: text,
    tagline,
    summary: text,
    changes: z.array(change),
  })
  return z.object({ releases: z.array(release) })
})

export type ChangelogRelease = z.infer<typeof ChangelogSchema>['releases'][number]

/** Returns the releases, newest first. Returns null if any part of the document is invalid. */
export function parseChangelogDocument(document: unknown): ChangelogRelease[] | null {
  return (
    ChangelogSchema.safeParse(document).data?.releases.toSorted((a, b) =>
      compareVersions(b.version, a.version),
    ) ?? null
  )
}

/** Returns 1 if the first version is newer, -1 if it is older, else 0. Pre-releases count as releases. */
export function compareVersions(first: string, second: string): number {
  const [a, b] = [parseVersionParts(first), parseVersionParts(second)]
  for (let index = 0; index < Math.max(a.length, b.length); index += 1) {
    const difference = (a[index] ?? 0) - (b[index] ?? 0)
    if (difference !== 0) return Math.sign(difference)
  }
  return 0
}

function parseVersionParts(version: string): number[] {
  const [core = ''] = version.trim().replace(/^v/i, '').split(/[-+]/)
  return core.split('.').map((piece) => Number.parseInt(piece, 10) || 0)
}
