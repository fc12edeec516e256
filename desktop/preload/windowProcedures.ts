import type { ProcedureName, ProcedurePayload } from '../../renderer/contracts/procedures/catalogue.ts'
import { pickFiles } from './filePaths.ts'
import type { WindowLink } from './openLink.ts'

type Rows = {
  [Name in ProcedureName]?: (payload: ProcedurePayload<Name>, link: WindowLink) => Promise<unknown>
}

declare function showSaveFilePicker(options: { suggestedName: string }): Promise<FileSystemFileHandle>

/**
 * Procedures that the page handles itself, because only pages can use the browser's dialogs and clipboard.
 */
export const windowProcedures = {
  pickFiles: (options, link) => pickFiles(link, options),

  async saveImageFile({ data, suggestedName }, link) {
    await link.call('grantGesture')
    const file = await showSaveFilePicker({ suggestedName }).catch((error: Error) => {
      if (error.name !== 'AbortError') throw error
    })
    const writer = await file?.createWritable()
    await writer?.write(data.slice())
    await writer?.close()
  },

  copyImageToClipboard: ({ data }) =>
    copyImage(data).then(
      () => true,
      () => false,
    ),

  browserCopyScreenshot: async ({ tabId }, link) =>
    copyImage(await link.call<Uint8Array>('capturePage', tabId)).then(
      () => ({ ok: true }),
      (error: Error) => ({ ok: false, error: error.message }),
    ),

  copyShareImage: async (area, link) => copyImage(await link.call<Uint8Array>('captureArea', area)),

  /** The system draws the title bar. Only its colour can be changed. */
  async setWindowChrome({ backgroundColor }) {
    document.querySelector('meta[name="theme-color"]')?.setAttribute('content', backgroundColor)
    return { nativeCapable: false }
  },
} satisfies Rows

/** Copies an image as PNG, because the clipboard accepts no other format. */
async function copyImage(data: Uint8Array): Promise<void> {
  const image = await createImageBitmap(new Blob([data.slice()]))
  const canvas = new OffscreenCanvas(image.width, image.height)
  canvas.getContext('bitmaprenderer')!.transferFromImageBitmap(image)
  await navigator.clipboard.write([new ClipboardItem({ 'image/png': await canvas.convertToBlob() })])
}
