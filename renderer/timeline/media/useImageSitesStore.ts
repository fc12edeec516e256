import { create } from 'zustand'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { createAppStoreStorage } from '../../state/persistence/createAppStoreStorage.ts'
import { persisted } from '../../state/persistence/persisted.ts'
import { reportPersistenceFailure } from '../../state/persistence/reportPersistenceFailure.ts'

type Saved = { sites: readonly string[] }

/** The sites whose images the user wants to see without being asked. */
export const useImageSitesStore = create<Saved & { setShown: (site: string, isShown: boolean) => void }>()(
  persisted(
    (set) => ({
      sites: [],
      setShown: (site, isShown) =>
        set(({ sites }) => {
          const others = sites.filter((other) => other !== site)
          return { sites: isShown ? [...others, site] : others }
        }),
    }),
    {
      name: 'quorvane-image-sites-v1',
      version: 1,
      storage: createAppStoreStorage<Saved>(),
      partialize: ({ sites }) => ({ sites }),
      merge: (saved, current) => {
        const sites = isRecord(saved) && Array.isArray(saved.sites) ? saved.sites : []
        return { ...current, sites: sites.filter((site) => typeof site === 'string') }
      },
      reportReadFailure: reportPersistenceFailure,
    },
  ),
)
