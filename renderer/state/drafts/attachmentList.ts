import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import { clientDraftPersistenceError } from '../../frame/text/clientDraftPersistenceError.ts'
import { isAbsolutePath } from '../../frame/util/paths.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { isImageFile } from '../../runtime/values/fileTypes.ts'
import { localFileUrl } from '../../runtime/values/fileUrls.ts'
import { withFields } from '../app/recordKeys.ts'
import { ports } from '../ports.ts'
import { resolveLocalContentUrl } from './attachmentPreviews.ts'
import { isClientDraftAssetPath } from './clientDraftDatabase.ts'
import {
  attachmentSegments,
  canReadPickedFiles,
  draftAttachmentsFromPaths,
  isUncopiable,
  loadDraftAttachmentBlob,
  nameClipboardImage,
  readPickedFile,
  requireClientDrafts,
} from './draftAttachments.ts'
import { type DraftAttachment, toPersistedAttachments } from './draftContent.ts'

export type AttachmentListOptions = {
  /** The paired host that the draft belongs to, if any. */
  source?: DraftAttachment['source'] | undefined
  onDraftChange?: (() => void) | undefined
}

export type PickedElement = Pick<DraftAttachment, 'path' | 'name' | 'mimeType' | 'selector' | 'sourceUrl'>

/**
 * The attachments of one open composer. Files are copied into the browser's own database, so that the draft
 * can be sent later, and from any window. While the composer is open, the copies that it needs are protected
 * from deletion.
 */
export class AttachmentList {
  #options: AttachmentListOptions = {}
  #attachments: DraftAttachment[] = []
  readonly #listeners = new Set<() => void>()
  readonly #retained = new Map<string, () => void>()
  /** URLs of the previews created here. Each keeps its picture in memory until it is revoked. */
  readonly #previewUrls = new Set<string>()
  /** Incremented when the list is reset, so that operations started before are ignored. */
  #generation = 0

  readonly setOptions = (options: AttachmentListOptions): void => {
    this.#options = options
  }

  readonly subscribe = (listener: () => void) => {
    this.#listeners.add(listener)
    return () => {
      this.#listeners.delete(listener)
    }
  }

  readonly getSnapshot = (): DraftAttachment[] => this.#attachments

  readonly getAttachments = (): DraftAttachment[] => this.#attachments.filter(({ uploading }) => !uploading)

  readonly getDraftAttachments = (): DraftAttachment[] => toPersistedAttachments(this.#attachments)

  readonly toSegments = (): PromptSegment[] => attachmentSegments(this.#attachments)

  /**
   * Adds files to the draft. Files of this machine are copied, because the draft may belong to another one. If
   * `known` says on which machine the files are, they aren't copied now.
   */
  readonly addFiles = (paths: readonly string[], known?: DraftAttachment['source']): void => {
    const source = known ?? this.#options.source
    const staysInPlace = Boolean(
      known || isRemoteHttpWebsocketTransport() || !canReadPickedFiles() || !ports.clientDrafts,
    )
    const added = draftAttachmentsFromPaths(paths).map((attachment) => {
      if (isClientDraftAssetPath(attachment.path)) return attachment
      // Don't copy files that were picked from the project's file list. They have a relative path, which the
      // host resolves.
      return staysInPlace || !isAbsolutePath(attachment.path)
        ? { ...attachment, source: source ?? {} }
        : this.#copyFile(attachment)
    })
    this.#set([...this.#attachments, ...added])
    this.#loadPreviews(added)
  }

  /**
   * Adds a picture from the clipboard. Rejects if it couldn't be stored, but keeps it in the list. Storing it
   * is tried again when the draft is sent.
   */
  readonly addClipboardImage = async (
    image: Blob,
    name = nameClipboardImage(this.#attachments, image.type),
  ): Promise<void> => {
    const generation = this.#generation
    try {
      const { path, saved } = requireClientDrafts().stageAsset(image, name)
      const attachment: DraftAttachment = {
        id: crypto.randomUUID(),
        path,
        name,
        mimeType: image.type,
        isImage: true,
        previewUrl: this.#createPreviewUrl(image),
        uploading: true,
      }
      this.#set([...this.#attachments, attachment])
      await saved.finally(() => this.#update(attachment.id, generation, { uploading: undefined }))
    } catch (error) {
      if (generation === this.#generation) throw clientDraftPersistenceError(error)
    }
  }

  /** Adds an element picked in the embedded browser. */
  readonly addPicked = ({ path, name, mimeType, selector, sourceUrl }: PickedElement): void => {
    const { source } = this.#options
    const attachment: DraftAttachment = {
      id: crypto.randomUUID(),
      path,
      name,
      isImage: isImageFile(name, mimeType),
      ...(mimeType && { mimeType }),
      ...(source && !isClientDraftAssetPath(path) && { source }),
      ...(selector && { selector }),
      ...(sourceUrl && { sourceUrl }),
    }
    this.#set([...this.#attachments, attachment])
    this.#loadPreviews(this.#attachments)
  }

  readonly removeAttachment = (id: string): void => {
    this.#revokePreviews(this.#attachments.filter((attachment) => attachment.id === id))
    this.#set(this.#attachments.filter((attachment) => attachment.id !== id))
  }

  readonly clearAll = (): void => {
    this.#startAnew()
    if (this.#attachments.length > 0) this.#set([])
  }

  readonly restore = (attachments: readonly DraftAttachment[]): void => {
    this.#startAnew()
    this.#set(toPersistedAttachments(attachments).map((attachment) => this.#followCopy(attachment)))
    this.#loadPreviews(this.#attachments)
  }

  readonly swap = (removed: readonly DraftAttachment[], added: readonly DraftAttachment[]): void => {
    const removedIds = new Set(removed.map(({ id }) => id))
    const replacements = toPersistedAttachments(added)
    this.#revokePreviews(this.#attachments.filter(({ id }) => removedIds.has(id)))
    this.#set([...this.#attachments.filter(({ id }) => !removedIds.has(id)), ...replacements])
    this.#loadPreviews(replacements)
  }

  /**
   * Call when the composer is mounted, to protect its files from deletion. Call the returned function when it
   * is unmounted. That doesn't delete the files, because the stored draft may still need them.
   */
  readonly mount = () => {
    if (this.#attachments.length > 0) this.restore(this.#attachments)
    return () => {
      this.#startAnew()
      for (const release of this.#retained.values()) release()
      this.#retained.clear()
    }
  }

  #set(attachments: DraftAttachment[]): void {
    const needed = new Set(attachments.map(({ path }) => path))
    const abandoned = [...this.#retained].filter(([path]) => !needed.has(path))
    for (const [path, release] of abandoned) {
      this.#retained.delete(path)
      release()
    }
    if (abandoned.length > 0) ports.clientDrafts?.reclaimAssets(abandoned.map(([path]) => path))
    for (const { path } of attachments) {
      if (!isClientDraftAssetPath(path) || this.#retained.has(path) || !ports.clientDrafts) continue
      this.#retained.set(path, ports.clientDrafts.retainAsset(path))
    }
    this.#attachments = attachments
    for (const listener of this.#listeners) listener()
    this.#options.onDraftChange?.()
  }

  /**
   * Changes one attachment. A no-op if the list was reset or the attachment was removed. Undefined removes a
   * field.
   */
  #update(
    id: string,
    generation: number,
    fields: { [Key in 'uploading' | 'previewUrl']?: DraftAttachment[Key] | undefined },
  ): void {
    const isCurrent = generation === this.#generation && this.#attachments.some((each) => each.id === id)
    if (!isCurrent) return
    this.#set(this.#attachments.map((each) => (each.id === id ? withFields(each, fields) : each)))
  }

  /**
   * Starts to copy the file into the browser's database, and shows the original until the copy is ready. If
   * copying fails, it is tried again when the file is needed.
   */
  #copyFile(attachment: DraftAttachment): DraftAttachment {
    const { id, path, name, mimeType, isImage } = attachment
    const generation = this.#generation
    const asset = requireClientDrafts().stageAsset(() => readPickedFile(path, mimeType), name)
    asset.saved.then(
      () => {
        this.#update(id, generation, { uploading: undefined, previewUrl: undefined })
        if (generation === this.#generation) this.#loadPreviews(this.#attachments)
      },
      (error: unknown) => this.#endFailedCopy(error, id, generation, path),
    )
    return {
      ...attachment,
      path: asset.path,
      source: { path },
      uploading: true,
      ...(isImage && { previewUrl: resolveLocalContentUrl(localFileUrl(path)) }),
    }
  }

  /**
   * Shows an attachment as uploading while its file is still being copied. The copying may have been started
   * by an earlier composer of this draft, which is closed now.
   */
  #followCopy(attachment: DraftAttachment): DraftAttachment {
    const { id, path, source } = attachment
    const saved = ports.clientDrafts?.savingAsset(path)
    if (!saved) return attachment
    const generation = this.#generation
    saved.then(
      () => this.#update(id, generation, { uploading: undefined }),
      (error: unknown) => this.#endFailedCopy(error, id, generation, source?.path),
    )
    return { ...attachment, uploading: true }
  }

  #endFailedCopy(error: unknown, id: string, generation: number, original: string | undefined): void {
    if (original && isUncopiable(error)) this.#leaveInPlace(id, generation, original)
    else this.#update(id, generation, { uploading: undefined })
  }

  /**
   * Replaces the copy by the original path, for folders and huge files: an agent on this machine reads them
   * in place.
   */
  #leaveInPlace(id: string, generation: number, path: string): void {
    if (generation !== this.#generation) return
    const leave = ({ uploading: _uploading, ...rest }: DraftAttachment) => ({ ...rest, path, source: {} })
    this.#set(this.#attachments.map((each) => (each.id === id ? leave(each) : each)))
  }

  #loadPreviews(attachments: readonly DraftAttachment[]): void {
    for (const attachment of attachments) {
      if (attachment.isImage && isClientDraftAssetPath(attachment.path) && !attachment.previewUrl) {
        ignoreFailure(this.#loadPreview(attachment)) // Without a preview, the attachment has no picture.
      }
    }
  }

  async #loadPreview(attachment: DraftAttachment): Promise<void> {
    const generation = this.#generation
    const { blob } = await loadDraftAttachmentBlob(attachment)
    const current = this.#attachments.find(({ id }) => id === attachment.id)
    if (generation !== this.#generation || !current || current.previewUrl) return
    this.#update(attachment.id, generation, { previewUrl: this.#createPreviewUrl(blob) })
  }

  #createPreviewUrl(image: Blob): string {
    const url = URL.createObjectURL(image)
    this.#previewUrls.add(url)
    return url
  }

  #revokePreviews(attachments: readonly DraftAttachment[]): void {
    for (const { previewUrl } of attachments) {
      if (previewUrl && this.#previewUrls.delete(previewUrl)) URL.revokeObjectURL(previewUrl)
    }
  }

  #startAnew(): void {
    this.#generation += 1
    for (const url of this.#previewUrls) URL.revokeObjectURL(url)
    this.#previewUrls.clear()
  }
}
