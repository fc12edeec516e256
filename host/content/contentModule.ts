import type { HostModule } from '../hostModule.ts'
import { procedure } from '../http/procedure.ts'
import { requireScope } from '../http/session.ts'
import { fetchImage } from './fetchImage.ts'
import { resolveLinkMetadata } from './resolveLinkMetadata.ts'
import { sandboxPageRoute } from './sandboxPage.ts'

/**
 * Loads titles of links and images from the web, which the client's page may not do itself. Also serves the
 * page for sandboxed content.
 */
export function createContentModule(): HostModule {
  return {
    routes: [sandboxPageRoute],
    procedures: [
      procedure('resolveLinkMetadata', ({ url }, { signal }) => resolveLinkMetadata(url, signal)),
      procedure('fetchImage', (image, { session, signal }) => {
        if (image.isOwnNetwork) requireScope(session, 'session:operate')
        return fetchImage(image, signal)
      }),
    ],
  }
}
