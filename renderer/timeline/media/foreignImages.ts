import { useEffect, useMemo } from 'react'
import { create } from 'zustand'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { parseUrl } from '../../contracts/helpers/parseUrl.ts'
import { askToConfirm } from '../../frame/controls/askToConfirm.ts'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'
import { isWebUrl } from './localMediaUrls.ts'
import { imageSiteOf, useImageSitesStore } from './useImageSitesStore.ts'

type Shown = { src: string; hasFailed?: boolean }

const WAITING: Shown = { src: '' }
const FAILED: Shown = { src: '', hasFailed: true }

/** Images of other sites, by address. The page may not load them, so its host does. */
const useFetchedImages = create<Record<string, Shown>>(() => ({}))
const reads = new Map<string, Promise<void>>()

/** The pause before a failed image is requested again. It doubles each time while the image is shown. */
const TRY_AGAIN_MS = 10_000
const LONGEST_PAUSE_MS = 10 * 60_000
/** How many places in the window show each image, keyed by the image's address. */
const views = new Map<string, number>()

/** Images that the user has allowed to load from the host's own network. Retries don't ask again. */
const allowed = new Set<string>()

const isForeign = (address: string) =>
  isWebUrl(address) && parseUrl(address)?.origin !== globalThis.location?.origin

/** Returns what to show for an image's address. Another site is only contacted while `isWanted`. */
export function useImageAddress(address: string, isWanted = true): Shown {
  const isElsewhere = isForeign(address)
  const fetched = useFetchedImages((images) => images[address])
  const own = useMemo(() => ({ src: address }), [address])
  useEffect(
    () => (isElsewhere && isWanted ? showImage(address) : undefined),
    [address, isElsewhere, isWanted],
  )
  return isElsewhere ? (fetched ?? WAITING) : own
}

/** Loads an image, and retries after a failure until the returned function is called. */
export function showImage(address: string): () => void {
  const count = (step: number) => void views.set(address, (views.get(address) ?? 0) + step)
  count(1)
  ignoreFailure(fetchForeignImage(address))
  return () => count(-1)
}

/**
 * Returns an address from which the page can load an image. For an image on another site, the host loads it
 * first.
 */
export async function fetchForeignImage(address: string): Promise<string> {
  if (!isForeign(address)) return address
  let read = reads.get(address)
  if (!read) reads.set(address, (read = readImage(address)))
  await read
  return useFetchedImages.getState()[address]?.src ?? ''
}

/** If the user trusts a site after refusing one of its images, that image is requested again. */
useImageSitesStore.subscribe(({ sites }, before) => {
  for (const site of sites.filter((each) => !before.sites.includes(each)))
    for (const [address, { hasFailed }] of Object.entries(useFetchedImages.getState()))
      if (hasFailed && imageSiteOf(address) === site) {
        reads.delete(address)
        ignoreFailure(fetchForeignImage(address))
      }
})

async function readImage(address: string, pauseMs = TRY_AGAIN_MS): Promise<void> {
  let shown = FAILED
  try {
    const { dataUrl } = await askHost(address)
    shown = { src: URL.createObjectURL(await (await fetch(dataUrl)).blob()) }
  } catch (error) {
    // If the image is in the host's own network, loading failed because the user hasn't allowed it, so don't
    // retry. Otherwise, the connection may have been lost, so retry later.
    if (!isOnOwnNetwork(error))
      setTimeout(() => {
        if (!views.get(address)) return void reads.delete(address)
        const nextPause = Math.min(2 * pauseMs, LONGEST_PAUSE_MS)
        reads.set(address, readImage(address, nextPause))
      }, pauseMs)
  }
  useFetchedImages.setState({ [address]: shown })
}

async function askHost(url: string): Promise<{ dataUrl: string }> {
  const { sites, wanted } = useImageSitesStore.getState()
  const site = imageSiteOf(url) ?? url
  if (sites.includes(site) || allowed.has(url)) return callHost('fetchImage', { url, isOwnNetwork: true })
  try {
    return await callHost('fetchImage', { url })
  } catch (error) {
    const question = {
      title: t('Load an image from {site}?', { site }),
      body: t("The address is on the host's own network. Loading it could have unwanted effects there."),
      confirmLabel: t('Load'),
      status: 'warning',
    } as const
    // Loading an image from the host's own network needs the user's permission. Only ask for it if they
    // wanted to see this image, and not for images that a screen loads by itself, such as profile pictures.
    const isOwnNetwork = isOnOwnNetwork(error) && wanted.has(url)
    if (!isOwnNetwork || !(await askToConfirm(question))) throw error
    allowed.add(url)
    return callHost('fetchImage', { url, isOwnNetwork })
  }
}

const isOnOwnNetwork = (error: unknown) => isRecord(error) && error.code === 'own_network'
