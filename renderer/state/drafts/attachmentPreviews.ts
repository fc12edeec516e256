import { localFileUrl } from '../../runtime/values/fileUrls.ts'
import { isClientDraftAssetPath } from './clientDraftDatabase.ts'
import type { DraftAttachment } from './draftContent.ts'

type AddressResolver = (address: string) => string

let resolveLocalAddress: AddressResolver | null = null

/** For a browser, which reaches files of the host's machine only through the host. */
export function setLocalContentUrlResolver(resolver: AddressResolver | null): void {
  resolveLocalAddress = resolver
}

export function resolveLocalContentUrl(address: string): string {
  return resolveLocalAddress && address.startsWith('quorvane-local://')
    ? resolveLocalAddress(address)
    : address
}

/** Empty while the picture of a copied file has not been read yet. */
export function getAttachmentPreviewUrl(
  { previewUrl, path }: Pick<DraftAttachment, 'previewUrl' | 'path'>,
  resolve?: (path: string) => string | null | undefined,
): string {
  if (previewUrl) return previewUrl
  if (isClientDraftAssetPath(path)) return ''
  return resolve?.(path) ?? resolveLocalContentUrl(localFileUrl(path))
}
