import * as z from 'zod'
import { lazy, text } from '../../contracts/kit.ts'

export const CHANGE_KIND_ORDER = ['added', 'improved', 'fixed'] as const

const ChangelogSchema = lazy(() => {
  const change = z.object({
    kind: z.enum(CHANGE_KIND_ORDER),
    label: text.optional(),
    text,
    /** These two are for the news line. */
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

/** Newest first. One fault anywhere refuses the whole document. */
export function parseChangelogDocument(document: unknown): ChangelogRelease[] | null {
  return (
    ChangelogSchema.safeParse(document).data?.releases.toSorted((a, b) =>
      compareVersions(b.version, a.version),
    ) ?? null
  )
}

/** 1 when the first is newer, -1 when it is older. A pre-release counts as its release. */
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
