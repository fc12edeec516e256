/*
 * Maps file extensions to the content types used for previews.
 */
import { extname } from 'node:path'

/** The types that browsers can display. Other files are shown as text or not at all. */
const TYPES: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.avif': 'image/avif',
  '.bmp': 'image/bmp',
  '.ico': 'image/x-icon',
  '.svg': 'image/svg+xml',
  '.mp3': 'audio/mpeg',
  '.m4a': 'audio/mp4',
  '.aac': 'audio/aac',
  '.flac': 'audio/flac',
  '.oga': 'audio/ogg',
  '.ogg': 'audio/ogg',
  '.opus': 'audio/ogg',
  '.wav': 'audio/wav',
  '.weba': 'audio/webm',
  '.mp4': 'video/mp4',
  '.m4v': 'video/mp4',
  '.mov': 'video/quicktime',
  '.ogv': 'video/ogg',
  '.webm': 'video/webm',
  '.mkv': 'video/x-matroska',
  '.pdf': 'application/pdf',
}

/**
 * Only the last extension counts, in any case: "Clip.MP4" gives `video/mp4`, while "a.mp4.zip"
 * gives undefined. The ticket route answers undefined with 415, so a new type must be added to
 * `TYPES` before it can be previewed.
 */
export function mediaType(path: string): string | undefined {
  return TYPES[extname(path).toLowerCase()]
}
