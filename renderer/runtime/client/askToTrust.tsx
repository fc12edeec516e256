import * as z from 'zod'
import { count, lazy, nonEmpty, text } from '../../contracts/kit.ts'
import { ProjectLocationSchema, projectLocationPath } from '../../contracts/records/projects/location.ts'
import { askToConfirm } from '../../frame/controls/askToConfirm.ts'
import { showHidden } from '../../frame/text/showHidden.ts'
import { t } from '../../frame/text/t.ts'
import { RemoteRequestError } from './errors.ts'

const UntrustedSchema = lazy(() =>
  z.object({
    projectLocation: ProjectLocationSchema,
    /** The folder for which the answer counts, such as the main checkout of a worktree. */
    appliesTo: nonEmpty.optional(),
    branch: nonEmpty.optional(),
    /** What strangers have added on the branch. Older hosts don't send it. */
    commits: z
      .object({ newest: z.array(z.object({ subject: text, author: text })), others: count })
      .optional(),
  }),
)
/** A folder whose files the user doesn't trust yet, or a contributor's branch in it. */
export type Untrusted = z.infer<typeof UntrustedSchema>

/** Returns what the user has to trust before the host accepts the request. */
export function untrustedOf(error: unknown): Untrusted | undefined {
  if (!(error instanceof RemoteRequestError) || error.code !== 'folder_not_trusted') return undefined
  return UntrustedSchema.safeParse(error.details).data
}

/** The open questions. Several requests may wait for the same answer, such as those of an experiment. */
const open = new Map<string, Promise<boolean>>()

/**
 * Asks whether the user trusts the files. `endpoint` is the host on whose machine they are, and `machine` its
 * name, unless it is this one.
 */
export function askToTrust(endpoint: string, untrusted: Untrusted, machine?: string): Promise<boolean> {
  const key = JSON.stringify([endpoint, folderOf(untrusted), untrusted.branch])
  const asked = open.get(key) ?? ask(untrusted, machine).finally(() => open.delete(key))
  open.set(key, asked)
  return asked
}

const folderOf = ({ projectLocation, appliesTo }: Untrusted): string =>
  appliesTo ?? projectLocationPath(projectLocation)

const ask = ({ branch, commits, ...folders }: Untrusted, machine: string | undefined): Promise<boolean> =>
  askToConfirm({
    title: branch ? t("Trust this contributor's branch?") : t('Trust the files in this folder?'),
    body: (
      <div className="flex flex-col gap-2 wrap-anywhere">
        <p className="font-mono text-xs text-foreground">
          {folderOf(folders)}
          {branch && ` (${branch})`}
        </p>
        {machine && <p>{t('Machine: {currentLabel}', { currentLabel: machine })}</p>}
        <p>{t('These files can make agents run programs and send your keys elsewhere.')}</p>
        {commits && <ForeignCommits {...commits} />}
      </div>
    ),
    isWide: commits !== undefined,
    confirmLabel: t('Trust'),
    status: 'warning',
  })

/** Sets the commits' texts apart from the app's own, because a stranger could imitate those. */
function ForeignCommits({ newest, others }: NonNullable<Untrusted['commits']>) {
  return (
    <div>
      <p>{t("Commits by others, whose names aren't verified:")}</p>
      <ul className="my-1 rounded-md bg-default px-3 py-2 font-mono text-xs text-foreground">
        {newest.map(({ subject, author }, index) => (
          <li key={index} className="gap-3 sm:flex">
            <div dir="auto" className="flex-1 truncate">
              {showHidden(subject)}
            </div>
            <div dir="auto" className="truncate text-muted sm:max-w-2/5">
              {showHidden(author)}
            </div>
          </li>
        ))}
      </ul>
      {others > 0 && <p>{t('{count} more', { count: others })}</p>}
    </div>
  )
}
