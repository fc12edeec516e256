import { showFailure } from '../../frame/toast/showFailure.ts'
import { stageFilesAsDraftAssets } from '../../remote/browserClient/files.ts'
import type { ComposerDraft } from '../useComposerDraft.ts'

/**
 * Attaches files from the clipboard. They have no path that the agent could read, so they are always copied.
 */
export function attachPastedFiles(
  addClipboardImage: ComposerDraft['attachments']['addClipboardImage'],
  /** Called once the files are copied. The composer may be unmounted by then. */
  attach: (paths: readonly string[]) => void,
  files: readonly File[],
): void {
  const isImage = ({ type }: File) => type.startsWith('image/')
  for (const image of files.filter(isImage)) {
    // An image that was copied from a page or a program, and not as a file, has no name of its own. Browsers
    // then call it "image.png" or similar.
    const isNameless = /^(image\.\w+)?$/i.test(image.name)
    void addClipboardImage(image, isNameless ? undefined : image.name).catch(showFailure)
  }
  const others = files.filter((file) => !isImage(file))
  if (others.length > 0) void stageFilesAsDraftAssets(others).then(attach, showFailure)
}
