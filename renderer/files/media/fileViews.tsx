/*
 * Creates four file views with `notBuiltView`, giving each the type of its props and a text that
 * names the kind of file.
 */
import { notBuiltView } from '../../contracts/notBuilt.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'

export const MarkdownFilePreview = notBuiltView<{ text: string }>('preview of markdown')
export const SvgPreview = notBuiltView<{ path: string; text: string }>('preview of a drawing')
export const PdfFileView = notBuiltView<{ path: string; location: ProjectLocation }>('PDF file')
export const MediaFileView = notBuiltView<{ path: string; location: ProjectLocation; modifiedAtMs: number }>(
  'media file',
)
