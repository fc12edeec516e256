import * as z from 'zod'
import { flag, nonEmpty, text } from '../../kit.ts'
import { ProjectLocationSchema } from '../../records/projects/location.ts'
import {
  FoundPathSchema,
  HostDirectoryListingSchema,
  ProjectFileSchema,
  ProjectTreeEntrySchema,
} from '../../records/projects/projectFile.ts'
import { defineProcedureGroup, VOID_RESULT } from '../define.ts'
import { manages, operates, reads } from '../remoteRoute.ts'

const inProject = () => z.object({ projectLocation: ProjectLocationSchema })
const onEntry = () => inProject().extend({ path: nonEmpty })
/** Selects a file outside the project, but on the project's machine. */
const onAbsoluteFile = () => inProject().extend({ absolutePath: nonEmpty })

const search = () =>
  inProject().extend({
    query: text,
    limit: z.int().min(1),
    searchConfig: z.object({ useIgnoreFiles: flag, excludePatterns: z.array(text) }).optional(),
  })
const found = () => z.array(ProjectTreeEntrySchema)

const write = () => ({
  content: text,
  /** The file's modification time when the client read it. The host doesn't overwrite a newer file. */
  baseModifiedAtMs: z.number(),
})
const written = () => z.object({ modifiedAtMs: z.number() })

/** In these procedures, an empty path means the project's folder. */
export const projectFileProcedures = defineProcedureGroup('supervisor', {
  searchProjectFiles: {
    payload: search,
    result: () => z.object({ entries: found() }),
    remote: reads('projectLocation'),
  },
  searchProjectTree: {
    payload: () =>
      search().extend({
        entryType: z.enum(['file', 'directory']).optional(),
        /** Asks for a fast first answer that may be incomplete. */
        provisional: flag.optional(),
      }),
    result: () => z.object({ entries: found(), provisional: flag.optional() }),
    remote: reads('projectLocation'),
  },
  /**
   * Looks up the paths that a conversation mentions. The results have the same order, with null for a path
   * that doesn't exist.
   */
  findProjectPaths: {
    payload: () => inProject().extend({ paths: z.array(text).max(500) }),
    result: () => z.object({ found: z.array(FoundPathSchema.nullable()) }),
    remote: reads('projectLocation'),
  },
  listProjectTree: {
    payload: () => inProject().extend({ directoryPath: text }),
    result: () => z.object({ entries: found() }),
    remote: reads('projectLocation'),
  },

  readProjectFile: { payload: onEntry, result: ProjectFileSchema, remote: reads('projectLocation') },
  readAbsoluteFile: {
    payload: onAbsoluteFile,
    result: ProjectFileSchema,
    remote: manages('projectLocation'),
  },
  readExternalFile: {
    payload: onAbsoluteFile,
    result: ProjectFileSchema,
    remote: manages('projectLocation'),
  },
  writeProjectFile: {
    payload: () => onEntry().extend(write()),
    result: written,
    remote: operates('projectLocation', { size: '64 MB' }),
  },
  writeExternalFile: {
    payload: () => onAbsoluteFile().extend(write()),
    result: written,
    remote: manages('projectLocation', { size: '64 MB' }),
  },

  createProjectEntry: {
    payload: () => onEntry().extend({ type: z.enum(['file', 'directory']) }),
    result: VOID_RESULT,
    remote: operates('projectLocation'),
  },
  renameProjectEntry: {
    payload: () => onEntry().extend({ nextName: nonEmpty }),
    result: VOID_RESULT,
    remote: operates('projectLocation'),
  },
  moveProjectEntry: {
    payload: () => onEntry().extend({ nextParentPath: text }),
    result: VOID_RESULT,
    remote: operates('projectLocation'),
  },
  deleteProjectEntry: { payload: onEntry, result: VOID_RESULT, remote: operates('projectLocation') },
  revealProjectEntry: {
    transport: 'main-local',
    payload: () => inProject().extend({ path: text }),
    result: VOID_RESULT,
  },

  /** Guesses from the project's files which command prepares a new checkout for work. */
  detectSetupScript: {
    payload: inProject,
    result: () => z.object({ setupScript: text.nullable() }),
    remote: reads('projectLocation'),
  },
  browseHostDirectory: {
    /** An empty path means the home folder. */
    payload: () => z.object({ path: text }),
    result: HostDirectoryListingSchema,
    remote: manages('none'),
  },
})
