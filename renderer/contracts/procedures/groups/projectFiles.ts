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
/** Outside the project, but on its machine. */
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
  /** As last read: a file that has changed since is not overwritten. */
  baseModifiedAtMs: z.number(),
})
const written = () => z.object({ modifiedAtMs: z.number() })

/** The empty path is the project's folder. */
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
  /** What each of the paths that a conversation names is, in their order. */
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

  /** The command that makes a fresh checkout ready for work, guessed from the project's files. */
  detectSetupScript: {
    payload: inProject,
    result: () => z.object({ setupScript: text.nullable() }),
    remote: reads('projectLocation'),
  },
  browseHostDirectory: {
    /** Empty for the home folder. */
    payload: () => z.object({ path: text }),
    result: HostDirectoryListingSchema,
    remote: manages('none'),
  },
})
