import { localFileUrl } from '../../runtime/values/fileUrls.ts'
import { isClientDraftAssetPath } from './clientDraftDatabase.ts'
import type { DraftAttachment } from './draftContent.ts'

type AddressResolver = (address: string) => string

let resolveLocalAddress: AddressResolver | null = null

/**
 * Sets the function that converts addresses of files on the host's machine to URLs. Browsers need it, because
 * they can read these files only through the host.
 */
export function setLocalContentUrlResolver(resolver: AddressResolver | null): void {
  resolveLocalAddress = resolver
}

export function resolveLocalContentUrl(address: string): string {
  return resolveLocalAddress && address.startsWith('quorvane-local://')
    ? resolveLocalAddress(address)
    : address
}

/** Returns the URL for an attachment's preview. Empty while a copied picture hasn't been read yet. */
export function getAttachmentPreviewUrl(
  { previewUrl, path }: Pick<DraftAttachment, 'previewUrl' | 'path'>,
  resolve?: (path: string) => string | null | undefined,
): string {
  if (previewUrl) return previewUrl
  if (isClientDraftAssetPath(path)) return ''
  return resolve?.(path) ?? resolveLocalContentUrl(localFileUrl(path))
}
