import * as z from 'zod'
import { flag, nonEmpty } from '../../kit.ts'
import { ProjectLocationSchema } from '../../records/projects/location.ts'
import {
  SkillAvailabilitySchema,
  SkillMarketplaceListingSchema,
  SkillMarketplaceSchema,
  SkillScanSchema,
  SkillScopeSchema,
} from '../../records/extensions/skill.ts'
import { OverrideMapSchema, PresentationModeSchema } from '../../records/threads/threadConfig.ts'
import { defineProcedureGroup, VOID_RESULT } from '../define.ts'
import { operates, reads } from '../remoteRoute.ts'

/** Selects a project or a WSL distribution. Without either, the user's own skills are meant. */
const place = () => ({
  projectLocation: ProjectLocationSchema.optional(),
  wslDistro: nonEmpty.optional(),
})
const onSkill = () => z.object({ absolutePath: nonEmpty, ...place() })
const destination = () => ({
  destinationScope: SkillScopeSchema,
  availability: SkillAvailabilitySchema,
  replace: flag,
  ...place(),
})
/**
 * The result of a change to the skills. It is empty, because the client scans the skills again afterwards.
 */
const done = () => z.object({})

export const skillProcedures = defineProcedureGroup('supervisor', {
  scanSkills: {
    payload: () =>
      z.object({
        ...place(),
        agentKind: nonEmpty.optional(),
        presentationMode: PresentationModeSchema.optional(),
        pluginOverrides: OverrideMapSchema.optional(),
      }),
    result: SkillScanSchema,
    remote: reads('optionalProjectLocation'),
  },
  setSkillEnabled: {
    payload: () => onSkill().extend({ enabled: flag }),
    result: VOID_RESULT,
    remote: operates('optionalProjectLocation'),
  },
  deleteSkill: { payload: onSkill, result: VOID_RESULT, remote: operates('optionalProjectLocation') },
  importSkills: {
    payload: () =>
      z.object({
        skills: z
          .array(
            z.object({
              sourcePath: nonEmpty,
              sourceProjectLocation: ProjectLocationSchema.optional(),
              sourceWslDistro: nonEmpty.optional(),
              ...destination(),
              mode: z.enum(['copy', 'link']),
            }),
          )
          .min(1),
      }),
    result: done,
    remote: operates('skillLocations'),
  },
  listSkillMarketplace: {
    payload: () =>
      z.object({
        marketplace: SkillMarketplaceSchema,
        sort: z.enum(['rank', 'installs', 'trending', 'name']),
        query: nonEmpty.optional(),
      }),
    result: SkillMarketplaceListingSchema,
    remote: reads('desktop'),
  },
  installMarketplaceSkill: {
    payload: () =>
      z.object({
        marketplace: SkillMarketplaceSchema,
        marketplaceSkillId: nonEmpty,
        ...destination(),
      }),
    result: done,
    remote: operates('optionalProjectLocation'),
  },
})
