/*
 * Connects the file operations to the host, as named procedures and as HTTP routes. A procedure
 * passes the folder checks first, then turns the client's path into a place on disk or hands it to
 * a helper along with the project's location. Edits to files and folders also run inside `change`,
 * which signals watchers once the work has ended. Relocating a project is left to its own helper
 * and doesn't pass through `change`. The routes stand outside the folder checks that wrap the
 * procedures.
 */
import { locationHostPath, type ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import { basename, dirname, join } from 'node:path'
import { withCopyIfPossible } from '../git/safetyCopies.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { HostError } from '../http/hostError.ts'
import { procedure } from '../http/procedure.ts'
import { upload } from '../http/route.ts'
import { PieceSchema, storeAttachment, storeAttachmentPiece } from './attachments.ts'
import { reportUserChange, reportUserMove } from './reportUserChange.ts'
import { browseDirectory } from './browseDirectory.ts'
import { detectSetupScript } from './detectSetupScript.ts'
import { requireAbsolute } from './hostPath.ts'
import { findPaths } from './findPaths.ts'
import { createImageRoutes } from './imageRoutes.ts'
import { isForeignNetworkPath, withFolderChecks } from './knownFolders.ts'
import { listTree } from './listTree.ts'
import { createMediaRoutes } from './mediaRoutes.ts'
import { createEntry, deleteEntry, moveEntry, renameEntry } from './projectEntries.ts'
import { createNotesRoutes } from './projectNotes.ts'
import { resolveProjectPath } from './projectPath.ts'
import { relocateProject } from './relocateProject.ts'
import { searchFiles } from './searchFiles.ts'
import { readTextFile, writeTextFile } from './textFiles.ts'

/** The files of projects: trees, text files, search, previews, attachments and notes. */
export function createFilesModule(host: HostContext): HostModule {
  const { dataDir, signals } = host

  /**
   * Waits for a change to a project's files, and then notifies everything that watches them, even if the
   * change failed halfway.
   */
  async function change<T>(location: ProjectLocation, work: Promise<T>): Promise<T> {
    // `work` has already started when it gets here. If an error is thrown while the caller still
    // builds the promise, for example by a check of the path, this function is never entered and
    // nothing is signalled.
    try {
      // The `await` is needed. If the promise were returned directly, `finally` would run at once,
      // and watchers would read the folder before the change is done.
      return await work
    } finally {
      signals.filesChanged(location)
    }
  }

  // The checks wrap the whole list, so a procedure added to it is covered too. Edits are passed to
  // the reporting helpers as functions, not as started promises, so that the helpers can act
  // before the edit begins. Moves are reported with their destination: renaming `src/a.ts` to
  // `b.ts` gives `src/b.ts`, moving it to `lib` gives `lib/a.ts`, and a deletion has undefined.
  // Deleting also runs inside `withCopyIfPossible`, which therefore gets control while the entry
  // still exists.
  return {
    procedures: withFolderChecks(host, [
      procedure('listProjectTree', async ({ projectLocation, directoryPath }) => ({
        entries: await listTree(projectLocation, directoryPath),
      })),
      procedure('searchProjectFiles', async ({ projectLocation, ...search }, { signal }) => ({
        entries: await searchFiles(projectLocation, search, signal),
      })),
      procedure('findProjectPaths', async ({ projectLocation, paths }, { session }) => ({
        found: await findPaths(projectLocation, paths, {
          // Decides for each place whether the lookup may go outside the project. It takes both
          // the scope to manage projects and a place that isn't a foreign network path.
          mayLeave: (place) =>
            session.scopes.includes('projects:manage') && !isForeignNetworkPath(host, place),
        }),
      })),
      procedure('searchProjectTree', async ({ projectLocation, ...search }, { signal }) => ({
        entries: await searchFiles(projectLocation, search, signal),
      })),
      procedure('readProjectFile', async ({ projectLocation, path }) =>
        readTextFile(await resolveProjectPath(projectLocation, path), path),
      ),
      procedure('readAbsoluteFile', ({ absolutePath }) =>
        readTextFile(requireAbsolute(absolutePath), absolutePath),
      ),
      procedure('readExternalFile', ({ absolutePath }) =>
        readTextFile(requireAbsolute(absolutePath), absolutePath),
      ),
      procedure('writeProjectFile', async ({ projectLocation, path, ...text }) =>
        change(
          projectLocation,
          reportUserChange(host, projectLocation, path, async () =>
            writeTextFile(await resolveProjectPath(projectLocation, path), text),
          ),
        ),
      ),
      procedure('writeExternalFile', ({ absolutePath, projectLocation, ...text }) =>
        change(projectLocation, writeTextFile(requireAbsolute(absolutePath), text)),
      ),
      procedure('createProjectEntry', ({ projectLocation, path, type }) =>
        change(
          projectLocation,
          reportUserChange(host, projectLocation, path, () => createEntry(projectLocation, path, type)),
        ),
      ),
      procedure('renameProjectEntry', ({ projectLocation, path, nextName }) =>
        change(
          projectLocation,
          reportUserMove(host, projectLocation, path, join(dirname(path), nextName), () =>
            renameEntry(projectLocation, path, nextName),
          ),
        ),
      ),
      procedure('moveProjectEntry', ({ projectLocation, path, nextParentPath }) =>
        change(
          projectLocation,
          reportUserMove(host, projectLocation, path, join(nextParentPath, basename(path)), () =>
            moveEntry(projectLocation, path, nextParentPath),
          ),
        ),
      ),
      procedure('deleteProjectEntry', ({ projectLocation, path }) =>
        change(
          projectLocation,
          withCopyIfPossible(locationHostPath(projectLocation), [path], () =>
            reportUserMove(host, projectLocation, path, undefined, () => deleteEntry(projectLocation, path)),
          ),
        ),
      ),
      procedure('detectSetupScript', async ({ projectLocation }) => ({
        setupScript: await detectSetupScript(locationHostPath(projectLocation)),
      })),
      procedure('browseHostDirectory', ({ path }) => browseDirectory(path)),
      procedure('relocateProject', ({ projectId, path }) => relocateProject(host, projectId, path)),
    ]),
    capabilities: { attachmentPieces: { versions: [1] } },
    routes: [
      upload('/api/files/attachment', 'session:operate', '512 MB', async ({ query, bytes }) => {
        // Every upload needs a thread, whether it arrives whole or in pieces. An empty id is
        // refused like a missing one.
        const threadId = query.get('threadId')
        if (!threadId) throw new HostError(400, 'invalid_request', 'An attachment belongs to a thread.')
        // A missing name becomes an empty string, so the functions that store the file must cope
        // with that.
        const file = { threadId, name: query.get('name') ?? '' }
        // The mere presence of `upload` selects the upload in pieces, even if its value is empty.
        // Without it, the body is the whole file.
        if (!query.has('upload')) return { path: await storeAttachment(dataDir, file, bytes) }
        // All query parameters go to the schema together. If they don't fit, `data` is undefined,
        // and the request is refused before anything is stored.
        const piece = PieceSchema.safeParse(Object.fromEntries(query)).data
        if (!piece) throw new HostError(400, 'invalid_request', "This isn't part of a file.")
        // The answer of the helper is passed on unchanged, whereas a whole file is answered with
        // its path.
        return storeAttachmentPiece(dataDir, file, piece, bytes)
      }),
      ...createImageRoutes(host),
      ...createMediaRoutes(host),
      ...createNotesRoutes(host),
    ],
  }
}
