import { create } from 'zustand'
import { parseUrl } from '../../contracts/helpers/parseUrl.ts'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { createAppStoreStorage } from '../../state/persistence/createAppStoreStorage.ts'
import { persisted } from '../../state/persistence/persisted.ts'
import { reportPersistenceFailure } from '../../state/persistence/reportPersistenceFailure.ts'
import { isWebUrl } from './localMediaUrls.ts'

type Saved = { sites: readonly string[] }
type ImageSitesStore = Saved & {
  /** The addresses of images on other sites that the user has asked to see since the window opened. */
  wanted: ReadonlySet<string>
  setShown: (site: string, isShown: boolean) => void
  want: (address: string) => void
}

/** The sites whose images the user wants to see without being asked. */
export const useImageSitesStore = create<ImageSitesStore>()(
  persisted(
    (set) => ({
      sites: [],
      wanted: new Set(),
      want: (address) => set(({ wanted }) => ({ wanted: new Set(wanted).add(address) })),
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

export const imageSiteOf = (address: string): string | undefined =>
  isWebUrl(address) ? parseUrl(address)?.host : undefined

/** Whether an image may be loaded without asking the user. Only images of other sites need their consent. */
export function useMayFetchImage(address: string): boolean {
  const site = imageSiteOf(address)
  return useImageSitesStore(({ sites, wanted }) => !site || sites.includes(site) || wanted.has(address))
}
