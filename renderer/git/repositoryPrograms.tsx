import { isRecord } from '../contracts/helpers/isRecord.ts'
import { ProjectLocationSchema, type ProjectLocation } from '../contracts/records/projects/location.ts'
import { AreaToAllow } from '../frame/controls/AreaToAllow.tsx'
import { askToConfirm } from '../frame/controls/askToConfirm.ts'
import { CodeToAllow } from '../frame/controls/CodeToAllow.tsx'
import { t } from '../frame/text/t.ts'
import { callHost } from '../runtime/bridge.ts'

/*
 * The settings of a repository that was unpacked or copied can name programs for git to run. The host blocks
 * them until the user allows them.
 */

/**
 * Shows the user each program that the repository's settings name. Returns true once all of them are allowed.
 */
export async function askToAllowPrograms(
  projectLocation: ProjectLocation,
  commands: readonly string[],
): Promise<boolean> {
  const programs = [...new Set(commands)]
  const isAllowed = await askToConfirm({
    title: t("Let git run programs from this repository's settings?"),
    body: (
      <div className="flex flex-col gap-2 wrap-anywhere">
        <p>{t('They come with the repository. Allow only programs that you trust.')}</p>
        <AreaToAllow label={t('Programs')} className="max-h-[min(15rem,30vh)]">
          <ul className="flex flex-col gap-1 font-mono text-xs whitespace-pre-wrap text-foreground">
            {programs.map((command) => (
              <li key={command}>
                <CodeToAllow text={command} />
              </li>
            ))}
          </ul>
        </AreaToAllow>
      </div>
    ),
    confirmLabel: t('Allow'),
    status: 'warning',
  })
  if (isAllowed) await callHost('gitAllowPrograms', { projectLocation, programs })
  return isAllowed
}

/**
 * If a host call was refused because git needs programs that the user hasn't allowed yet, asks for
 * permission. Returns whether the user allows them, or undefined if the call was refused for another reason.
 */
export async function agreeToPrograms(
  refusal: unknown,
  { name, args: [payload] }: { name: string; args: readonly unknown[] },
): Promise<boolean | undefined> {
  // Don't ask about programs if a fetch was refused, because windows also start fetches in the background.
  if (!isRecord(refusal) || refusal.code !== 'repository_programs_held' || name === 'gitFetch')
    return undefined
  const places = isRecord(payload) ? payload : {}
  const location = ProjectLocationSchema.safeParse(places.worktreeLocation ?? places.projectLocation)
  if (!location.success) return undefined
  const status = await callHost('getGitStatus', { projectLocation: location.data, detail: 'summary' })
  const { unallowedPrograms: programs = [] } = status
  return programs.length > 0 ? askToAllowPrograms(location.data, programs) : undefined
}
