/*
 * Draws a decorative icon chosen by the path's base name; the empty `alt` keeps screen readers
 * from announcing it.
 */
import { pathBasename } from '../util/paths.ts'
import { useFileIconUrl } from './fileIconUrl.ts'

type Props = { path: string; isFolder?: boolean; className?: string }

export function FileIcon({ path, isFolder, className = 'size-4' }: Props) {
  const url = useFileIconUrl(pathBasename(path), isFolder)
  return <img src={url} alt="" draggable={false} className={`shrink-0 ${className}`} />
}
