/*
 * Shows a copy and a save button for one image and runs both actions under one pending key, so
 * both buttons look busy while either action is running. Each action starts by loading the full
 * image. Copying then converts it to PNG, while saving hands the bytes to the host as they were
 * read. An error on the way is shown under the title of the action that failed.
 */
import { useCopied } from '../../frame/util/useCopied.ts'
import { Check, Copy, Download } from 'lucide-react'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { copyWithUserActivation, copyPromised } from '../../frame/toast/withUserActivation.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { runKeyedAction, usePendingActionsStore } from '../../remote/keyedActions.ts'
import { callHost } from '../../runtime/bridge.ts'
import { imageFileInfo } from '../../state/conversation/projection/imageFileNames.ts'
import { fetchForeignImage } from './foreignImages.ts'
import { readImageBytes, toPng } from './imageBytes.ts'
import { waitForImage } from './imageResource.ts'
import { mediaKeyOf, type LightboxItem } from './lightbox/lightboxStore.ts'

/** Buttons to copy and save an image. They always use the full image. */
export function ImageActions({ image, size }: { image: LightboxItem; size?: 'sm' }) {
  const key = `image:action:${mediaKeyOf(image)}`
  const isBusy = usePendingActionsStore((state) => key in state.pending)
  const [isCopied, confirmCopy] = useCopied()

  const info = () => imageFileInfo(image.src, image.alt)
  function run(failure: string, act: () => Promise<unknown>): void {
    runKeyedAction(key, act).catch((error: unknown) => showFailure(error, { title: failure }))
  }
  async function readPng() {
    const bytes = await readFullImage(image)
    return (await toPng(bytes, image.mime ?? info().mime)) as Uint8Array<ArrayBuffer>
  }
  const copy = () =>
    run(t("The image couldn't be copied."), async () => {
      // The promise is handed over before the bytes have arrived, because browsers may refuse a
      // clipboard write that starts too long after the press. If this way doesn't succeed, the
      // same promise is awaited below, so the image isn't read twice.
      const reading = readPng()
      if (await copyPromised('image/png', reading)) return confirmCopy()
      const data = await reading
      const copyNow = async () => {
        // A falsy answer from the host isn't an error, so `run` wouldn't notice it and the message
        // must be shown here.
        if (await callHost('copyImageToClipboard', { data })) confirmCopy()
        else toast.danger(t("The image couldn't be copied."))
      }
      await copyWithUserActivation(copyNow, t('The image is ready to copy.'))
    })
  const save = () =>
    run(t("The image couldn't be saved."), async () => {
      const data = await readFullImage(image)
      await callHost('saveImageFile', { data, suggestedName: image.fileName ?? info().fileName })
    })

  return (
    <>
      <IconButton
        size={size}
        label={isCopied ? t('Copied') : t('Copy image')}
        isPending={isBusy}
        onPress={copy}
      >
        {isCopied ? <Check /> : <Copy />}
      </IconButton>
      <IconButton size={size} label={t('Save image')} isPending={isBusy} onPress={save}>
        <Download />
      </IconButton>
    </>
  )
}

async function readFullImage({ readBytes, resource, src }: LightboxItem): Promise<Uint8Array> {
  // The order matters: `src` is only the last resort, and MarkdownImage leaves it empty when there
  // is a resource.
  if (readBytes) return readBytes()
  const url = resource ? await waitForImage(resource) : await fetchForeignImage(src)
  if (!url) throw new Error(t("The full image couldn't be loaded."))
  return readImageBytes(url)
}
