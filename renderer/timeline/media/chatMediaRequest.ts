import type { MediaSourceRequest } from '../../contracts/records/hosts/mediaTicket.ts'
import { hostProjectLocation, type ProjectLocation } from '../../contracts/records/projects/location.ts'
import { t } from '../../frame/text/t.ts'
import { isAbsolutePath } from '../../frame/util/paths.ts'

/**
 * Requests a file inside the project as a part of the project, which takes fewer permissions than any other
 * file on the machine.
 */
export function chatMediaRequest(location: ProjectLocation, path: string): MediaSourceRequest {
  const projectLocation = hostProjectLocation(location)
  const normal = normalize(path)
  if (!normal || normal.split('/').includes('..')) throw new Error(t("This path isn't valid."))
  if (!isAbsolutePath(path)) return { access: 'project', projectLocation, path: normal.replace(/^\/+/, '') }

  const fold = (text: string) => (location.kind === 'windows' ? text.toLowerCase() : text)
  for (const root of location.kind === 'wsl' ? [location.linuxPath, location.uncPath] : [location.path]) {
    const prefix = `${normalize(root).replace(/\/$/, '')}/`
    const rest = normal.slice(prefix.length)
    if (fold(normal).startsWith(fold(prefix)) && /^[^/]/.test(rest))
      return { access: 'project', projectLocation, path: rest }
  }
  return { access: 'external', projectLocation, path }
}

function normalize(path: string): string {
  const start = /^\/{0,2}/.exec(path.replaceAll('\\', '/'))![0]
  return (
    start +
    path
      .split(/[/\\]/)
      .filter((segment) => segment && segment !== '.')
      .join('/')
  )
}
