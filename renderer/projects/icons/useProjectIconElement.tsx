/*
 * Turns a project's `icon` text into a React element. The parsed text selects a named icon from a
 * catalog that is loaded on demand, a file in the project, or the file that the host has detected.
 * Both kinds of file end as an image URL, and a URL that fails to load is remembered so that the
 * caller gets undefined instead of a broken image. The catalog's lookup function is kept in one
 * store that the hook's users share.
 */
import { type ReactElement, useEffect, useState } from 'react'
import { create } from 'zustand'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { locationHostPath } from '../../contracts/records/projects/location.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { localFileUrl } from '../../runtime/values/fileUrls.ts'
import { resolveLocalContentUrl } from '../../state/drafts/attachmentPreviews.ts'
import { isLocalProject } from '../machines/machine.ts'
import type { ProjectIconEntry } from './projectIconCatalog.ts'
import { projectIconColorCss } from './projectIconColors.ts'
import { parseProjectIconRef, staysInsideProject } from './projectIconRef.ts'
import { useDetectedProjectIcon } from './useDetectedProjectIcon.ts'

/**
 * Returns the icon that the user has selected for a project. Undefined if there is none or it can't be shown.
 */
export function useProjectIconElement(project: Project, className = 'size-4'): ReactElement | undefined {
  const ref = parseProjectIconRef(project.icon)
  // React needs the same hooks on each render, so both run for every kind of icon and get
  // undefined where they don't apply.
  const entry = useCatalogIcon(ref?.kind === 'lucide' ? ref.name : undefined)
  const detectedPath = useDetectedProjectIcon(ref?.kind === 'auto' ? project : undefined)
  // Holds the URL instead of a flag, so that an icon with a different URL is tried again.
  const [failedUrl, setFailedUrl] = useState<string>()

  if (ref?.kind === 'lucide') {
    const color = projectIconColorCss(ref.color)
    // Undefined while the catalog is loading and for a name that it doesn't find.
    return entry && <entry.Icon aria-hidden className={`shrink-0 ${className}`} style={{ color }} />
  }
  const path = ref?.kind === 'file' ? ref.path : detectedPath
  const url = path && isLocalProject(project) ? projectIconFileUrl(project, path) : undefined
  if (!url || url === failedUrl) return undefined
  const look = `shrink-0 rounded-xs object-contain ${className}`
  return <img src={url} alt="" draggable={false} className={look} onError={() => setFailedUrl(url)} />
}

export function projectIconFileUrl(project: Project, path: string): string | undefined {
  // A detected path hasn't passed through `parseProjectIconRef`, so it is checked here before it
  // is joined to the project folder.
  if (!staysInsideProject(path)) return undefined
  return resolveLocalContentUrl(localFileUrl(`${locationHostPath(project.location)}/${path}`))
}

const useCatalog = create<{ findProjectIcon?: (id: string) => ProjectIconEntry | undefined }>(() => ({}))

function useCatalogIcon(name: string | undefined): ProjectIconEntry | undefined {
  useEffect(() => {
    if (!name) return
    const loading = import('./projectIconCatalog.ts')
    // Imports of the same module share one load, so many icons can ask for it at once.
    ignoreFailure(loading.then(({ findProjectIcon }) => useCatalog.setState({ findProjectIcon })))
  }, [name])
  return useCatalog(({ findProjectIcon }) => (name ? findProjectIcon?.(name) : undefined))
}
