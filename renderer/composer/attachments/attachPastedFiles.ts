import { showFailure } from '../../frame/toast/showFailure.ts'
import { stageFilesAsDraftAssets } from '../../remote/browserClient/files.ts'
import type { ComposerDraft } from '../useComposerDraft.ts'

/** A clipboard names no places, so even on this machine the files are copied. */
export function attachPastedFiles(
  addClipboardImage: ComposerDraft['attachments']['addClipboardImage'],
  /** Called when the copies are there, and the composer may have gone. */
  attach: (paths: readonly string[]) => void,
  files: readonly File[],
): void {
  const isImage = ({ type }: File) => type.startsWith('image/')
  for (const image of files.filter(isImage)) {
    // Browsers call a picture so that was copied out of a page or a program, and not as a file.
    const isNameless = /^(image\.\w+)?$/i.test(image.name)
    void addClipboardImage(image, isNameless ? undefined : image.name).catch(showFailure)
  }
  const others = files.filter((file) => !isImage(file))
  if (others.length > 0) void stageFilesAsDraftAssets(others).then(attach, showFailure)
}
